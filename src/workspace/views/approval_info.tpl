<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta name="robots" content="noindex">
<title>{{Title}}</title>
{{>page_style.tpl}}
</head>
<body>
<main>
<h1>{{Title}}</h1>
<p class="result">
{{#IsOpen}}This is still open.{{/IsOpen}}
{{^IsOpen}}
{{#IsEnded}}This was closed without a decision. Answers no longer count.{{/IsEnded}}
{{^IsEnded}}This has been decided: <strong>{{Result}}</strong>{{/IsEnded}}
{{/IsOpen}}
</p>
<p class="text">{{Content}}</p>
<p class="soft">Asked at {{StartAt}}{{#EndAt}}, closed at {{EndAt}}{{/EndAt}}. {{Rule}}</p>
<h2>Answers</h2>
<ul>
{{#Details}}
<li>{{User}}: <strong>{{Result}}</strong><br><span class="soft">{{Time}}{{#Comment}} · {{Comment}}{{/Comment}}</span></li>
{{/Details}}
{{^Details}}
<li class="soft">Nobody has answered yet.</li>
{{/Details}}
</ul>
</main>
</body>
</html>
