/*
 * Holds two start-up scripts as text, one for R and one for Python, which both look for the Noto
 * font in the folder that VRD_SCIENCE_FONTS names. The R text sets a CRAN mirror only if the build
 * has one, quoted by `JSON.stringify`.
 */
import { cranMirror } from '../../../common/build.ts'

// Both make the environment's Chinese font the default, so that a figure's title needs no further care.

export const rProfile = `${cranMirror ? `options(repos = c(CRAN = ${JSON.stringify(cranMirror)}))` : ''}
local({
  fonts <- list.files(Sys.getenv("VRD_SCIENCE_FONTS"), "\\\\.(otf|ttf|ttc)$", recursive = TRUE, full.names = TRUE)
  chinese <- fonts[grepl("NotoSansCJKsc", fonts, fixed = TRUE)]
  if (length(chinese) > 0) systemfonts::register_font("VRD Sans", chinese[[1]])
  options(device = ragg::agg_png, bitmapType = "cairo")
  if (requireNamespace("ggplot2", quietly = TRUE)) {
    ggplot2::theme_set(ggplot2::theme_minimal(base_family = "VRD Sans"))
  }
})
`

/**
 * Matplotlib is imported only once a font is found, so other Python starts are spared its load.
 * Sorting makes the choice of `fonts[0]` the same on each start.
 */
export const siteCustomize = `import glob
import os


def _use_chinese_font(folder):
    fonts = sorted(glob.glob(os.path.join(glob.escape(folder), "NotoSansCJKsc*")))
    if not fonts:
        return
    try:
        from matplotlib import font_manager, rcParams
    except ImportError:
        # Another Python than the managed one has inherited these variables.
        return
    font_manager.fontManager.addfont(fonts[0])
    rcParams["font.family"] = font_manager.FontProperties(fname=fonts[0]).get_name()
    rcParams["axes.unicode_minus"] = False


if os.environ.get("VRD_SCIENCE_FONTS"):
    _use_chinese_font(os.environ["VRD_SCIENCE_FONTS"])
`
