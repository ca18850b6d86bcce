{{{Title}}}

{{{Content}}}
{{#TrueLink}}

{{{TrueText}}}{{{Words.colon}}}
{{{TrueLink}}}

{{{FalseText}}}{{{Words.colon}}}
{{{FalseLink}}}

{{{Words.yours}}}
{{/TrueLink}}
{{^TrueLink}}

{{{Words.informs}}}
{{/TrueLink}}
{{{Rule}}}

{{{Words.info}}}{{{Words.colon}}}
{{{InfoLink}}}
