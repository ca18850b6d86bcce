"""Draws a chart into a web page that needs nothing else, not even a connection:

    python3 json_to_echarts.py CHART OPTIONS

OPTIONS is a file with the options of the chart, as ECharts documents them, in JSON. The variable ECHARTS names the file
with that library. Prints "ok"; a failure is one line on the standard error output, for people to read.

Whoever runs the server may put a program of the same name into its folder, for example one that makes images.
"""

import html
import json
import os
import sys

PAGE = """<!doctype html>
<html>
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>{title}</title>
<style>html, body, #chart {{ height: 100%; margin: 0 }} #chart {{ min-height: 300px }}</style>
<script>{library}</script>
</head>
<body>
<div id="chart"></div>
<script>
const chart = echarts.init(document.getElementById("chart"));
chart.setOption({options});
addEventListener("resize", () => chart.resize());
</script>
</body>
</html>
"""


def fail(message):
    sys.stderr.write(message)
    sys.exit(1)


def refuse_number(name):
    raise ValueError(f"{name} is no number")


def read_options(path):
    with open(path, encoding="utf-8") as file:
        try:
            options = json.load(file, parse_constant=refuse_number)
        except RecursionError:
            fail("the chart's JSON is nested too deeply")
        except ValueError as error:
            fail(f"the chart is no valid JSON: {error}")
    if not isinstance(options, dict):
        fail("the chart must be a JSON object, with the options that ECharts documents")
    return options


def title_of(options):
    title = options.get("title")
    if isinstance(title, list) and title:
        title = title[0]
    text = title.get("text") if isinstance(title, dict) else None
    return text if isinstance(text, str) else "Chart"


def main():
    chart, source = sys.argv[1:]
    extension = os.path.splitext(chart)[1].lstrip(".").lower()
    if extension not in ("", "html"):
        fail(f'charts can only be made in the format "html" here, not "{extension}"')
    options = read_options(source)
    with open(os.environ["ECHARTS"], encoding="utf-8") as file:
        library = file.read()
    page = PAGE.format(
        title=html.escape(title_of(options)),
        library=library,
        # Whatever the texts hold, they can't end the script.
        options=json.dumps(options).replace("<", "\\u003c"),
    )
    # Half of a letter can't be written, but a title may have one.
    with open(chart, "w", encoding="utf-8", errors="replace") as file:
        file.write(page)
    print("ok", end="")


main()
