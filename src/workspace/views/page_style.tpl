<style>
:root { color-scheme: light dark; --page: #f4f5f7; --card: #ffffff; --text: #1d2129; --soft: #5c6470; --line: #dfe2e7; }
@media (prefers-color-scheme: dark) {
  :root { --page: #111315; --card: #1b1e22; --text: #e8eaed; --soft: #a3a9b2; --line: #343940; }
}
body { margin: 0; padding: 24px 16px; background: var(--page); color: var(--text); font: 16px/1.5 system-ui, sans-serif; }
main { max-width: 560px; margin: 0 auto; padding: 24px; border: 1px solid var(--line); border-radius: 10px; background: var(--card); }
h1 { margin: 0 0 16px; font-size: 1.4rem; line-height: 1.3; }
h2 { margin: 24px 0 8px; font-size: 1rem; }
h1, h2, p, li { overflow-wrap: anywhere; }
.result { font-size: 1.1rem; }
.text { white-space: pre-line; }
.soft { color: var(--soft); font-size: 0.9rem; }
button { max-width: 100%; padding: 12px 24px; border: 0; border-radius: 6px; color: #ffffff; font: inherit; font-weight: bold; overflow-wrap: anywhere; cursor: pointer; }
.approve { background: #1a7f4b; }
.reject { background: #b3372f; }
ul { margin: 0; padding: 0; list-style: none; }
li { padding: 8px 0; border-top: 1px solid var(--line); }
</style>
