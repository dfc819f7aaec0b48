# Ends with status 0 when the environment computes, and draws a Chinese title.

table <- data.frame(group = rep(c("control", "treated"), each = 3), value = 1:6)
stopifnot(abs(t.test(value ~ group, table, var.equal = TRUE)$p.value - 0.0213) < 1e-4)

# Written as escapes, since the application may have been started without a locale.
title <- "\u73af\u5883\u68c0\u67e5"
stopifnot(all(systemfonts::glyph_info(title, family = "VRD Sans")$index > 0))
figure <- ggplot2::ggplot(table, ggplot2::aes(group, value)) + ggplot2::geom_point() + ggplot2::ggtitle(title)
ggplot2::ggsave("health-r.png", figure, device = ragg::agg_png, width = 3, height = 2)
stopifnot(file.size("health-r.png") > 0)
