{{{Title}}}

{{{Content}}}
{{#TrueLink}}

{{{TrueText}}}:
{{{TrueLink}}}

{{{FalseText}}}:
{{{FalseLink}}}

{{{Words.yours}}}
{{/TrueLink}}
{{^TrueLink}}

{{{Words.informs}}}
{{/TrueLink}}
{{{Rule}}}

{{{Words.info}}}:
{{{InfoLink}}}
