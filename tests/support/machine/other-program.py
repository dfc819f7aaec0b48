# A GTK window that offers the addresses in its arguments to a drag, and prints those that are dropped on it.
# It calls the library that Chromium brings along, so no bindings need installing.

import sys
from ctypes import CDLL, CFUNCTYPE, POINTER, c_char_p, c_int, c_uint, c_void_p

BUTTON_1, COPY, ALL_DEFAULTS = 1 << 8, 1 << 1, 7

gtk = CDLL('libgtk-3.so.0')
gtk.gtk_window_new.restype = c_void_p
gtk.gtk_selection_data_get_uris.restype = POINTER(c_char_p)
addresses = [address.encode() for address in sys.argv[1:]]


@CFUNCTYPE(None, c_void_p, c_void_p, c_void_p, c_uint, c_uint)
def give(_widget, _context, data, _info, _time):
    gtk.gtk_selection_data_set_uris(c_void_p(data), (c_char_p * (len(addresses) + 1))(*addresses))


@CFUNCTYPE(None, c_void_p, c_void_p, c_int, c_int, c_void_p, c_uint, c_uint)
def take(_widget, _context, _x, _y, data, _info, _time):
    print(gtk.gtk_selection_data_get_uris(c_void_p(data))[0].decode(), flush=True)


gtk.gtk_init(None, None)
window = c_void_p(gtk.gtk_window_new(0))
gtk.gtk_window_set_default_size(window, 90, 400)
gtk.gtk_window_set_decorated(window, False)
gtk.gtk_window_move(window, 0, 100)
gtk.gtk_drag_source_set(window, BUTTON_1, None, 0, COPY)
gtk.gtk_drag_source_add_uri_targets(window)
gtk.gtk_drag_dest_set(window, ALL_DEFAULTS, None, 0, COPY)
gtk.gtk_drag_dest_add_uri_targets(window)
gtk.g_signal_connect_data(window, b'drag-data-get', give, None, None, 0)
gtk.g_signal_connect_data(window, b'drag-data-received', take, None, None, 0)
gtk.gtk_widget_show_now(window)
print('ready', flush=True)
gtk.gtk_main()
