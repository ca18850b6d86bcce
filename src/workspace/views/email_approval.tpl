<!doctype html>
<html lang="{{Words.language}}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta name="color-scheme" content="light dark">
<meta name="supported-color-schemes" content="light dark">
<title>{{Title}}</title>
<style>
@media (prefers-color-scheme: dark) {
  .page { background: #17191c !important; color: #e8eaed !important; }
  .soft { color: #a3a9b2 !important; }
}
</style>
</head>
<body class="page" style="margin:0;padding:24px 16px;background:#ffffff;color:#1d2129;font:16px/1.5 Arial,sans-serif">
<div style="max-width:560px;margin:0 auto;overflow-wrap:anywhere">
<h1 style="margin:0 0 16px;font-size:22px;line-height:1.3">{{Title}}</h1>
<p style="margin:0 0 24px">{{#Lines}}{{.}}<br>{{/Lines}}</p>
{{#TrueLink}}
<p style="margin:0 0 24px">
<a href="{{TrueLink}}" style="display:inline-block;margin:0 12px 12px 0;padding:12px 24px;border-radius:6px;background:#1a7f4b;color:#ffffff;font-weight:bold;text-decoration:none">{{TrueText}}</a>
<a href="{{FalseLink}}" style="display:inline-block;margin:0 0 12px;padding:12px 24px;border-radius:6px;background:#b3372f;color:#ffffff;font-weight:bold;text-decoration:none">{{FalseText}}</a>
</p>
<p class="soft" style="margin:0 0 8px;color:#5c6470;font-size:14px">{{Words.yours}}</p>
{{/TrueLink}}
{{^TrueLink}}
<p class="soft" style="margin:0 0 8px;color:#5c6470;font-size:14px">{{Words.informs}}</p>
{{/TrueLink}}
<p class="soft" style="margin:0 0 8px;color:#5c6470;font-size:14px">{{Rule}}<br>{{Words.asked}} {{#Members}}{{.}}<br>{{/Members}}</p>
<p style="margin:0;font-size:14px"><a href="{{InfoLink}}" style="color:#2f7de1">{{Words.info}}</a></p>
</div>
</body>
</html>
