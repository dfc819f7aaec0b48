"""Ends with status 0 when the environment computes, and draws a Chinese title."""

import warnings

import matplotlib.pyplot as plt
import numpy
import pandas
from Bio.Seq import Seq
from scipy import stats

table = pandas.DataFrame({"control": [1.0, 2.0, 3.0], "treated": [4.0, 5.0, 6.0]})
assert numpy.isclose(stats.ttest_ind(table.control, table.treated).pvalue, 0.0213, atol=1e-4)
assert Seq("ATGGCC").translate() == "MA"

# A glyph that the font lacks is only a warning, and would be drawn as a box.
warnings.filterwarnings("error", message="Glyph")
table.plot(title="环境检查")
plt.savefig("health-python.png")
