<!doctype html>
<html lang="{{Words.language}}">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta name="robots" content="noindex">
<title>{{Title}}</title>
{{>page_style.tpl}}
</head>
<body>
<main>
<h1>{{Title}}</h1>
{{#Refusal}}<p>{{Words.repeated}} <span class="soft">({{Refusal}})</span></p>{{/Refusal}}
<p class="result">
{{#IsOpen}}{{Words.open}}{{/IsOpen}}
{{^IsOpen}}
{{#IsEnded}}{{Words.ended}}{{/IsEnded}}
{{^IsEnded}}{{Words.decided}} <strong>{{Result}}</strong>{{/IsEnded}}
{{/IsOpen}}
</p>
<p class="text">{{Content}}</p>
<p class="soft">{{Words.asked_at}} {{#EndAt}}{{Words.closed_at}} {{/EndAt}}{{Rule}}</p>
<h2>{{Words.answers}}</h2>
<ul>
{{#Details}}
<li>{{User}}{{Words.colon}} {{#HasVoted}}<strong>{{Result}}</strong>{{/HasVoted}}{{^HasVoted}}{{Words.no_answer}}{{/HasVoted}}<br><span class="soft">{{When}}{{#Comment}} · {{Comment}}{{/Comment}}</span></li>
{{/Details}}
{{^Details}}
<li class="soft">{{Words.no_answers}}</li>
{{/Details}}
</ul>
</main>
</body>
</html>
