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
<p class="text">{{Content}}</p>
<form method="post">
<p>{{Words.confirm}}</p>
<button class="{{#IsApproval}}approve{{/IsApproval}}{{^IsApproval}}reject{{/IsApproval}}">{{Select}}</button>
</form>
<p class="soft">{{Rule}}</p>
</main>
</body>
</html>
