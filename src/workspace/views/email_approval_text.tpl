{{{Title}}}

{{{Content}}}
{{#TrueLink}}

{{{TrueText}}}:
{{{TrueLink}}}

{{{FalseText}}}:
{{{FalseLink}}}

The links are yours alone: whoever has them can answer in your name. Please answer before {{{EndAt}}}.
{{/TrueLink}}
{{^TrueLink}}

This is for your information. Others decide, until {{{EndAt}}}.
{{/TrueLink}}
{{{Rule}}}

See how it stands:
{{{InfoLink}}}
