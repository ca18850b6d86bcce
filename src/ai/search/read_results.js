// Runs in the page of a search engine, again and again until it answers: null while the page isn't ready, "blocked" when
// the engine wants to see a person, "none" when it says that it has found nothing, else a list of results. It only reads.
(selector) => {
  if (document.readyState === "loading" || !document.body) return null;
  const plain = (element) => (element?.innerText ?? "").replace(/\s+/g, " ").trim();
  const page = plain(document.body).slice(0, 20000);

  // Engines link to themselves, and name the real address in a parameter or an attribute.
  function addressOf(link) {
    const holder = link.closest("[mu], [data-url], [data-mdurl]");
    const named = link.dataset.mdurl || link.dataset.url || holder?.getAttribute("mu");
    if (/^https?:/.test(named ?? "")) return named;
    let url;
    try {
      url = new URL(link.href, location.href);
    } catch {
      return "";
    }
    for (const name of ["uddg", "url", "q", "u"]) {
      const value = url.searchParams.get(name) ?? "";
      if (/^https?:\/\//.test(value)) return value;
      if (name === "u" && value.startsWith("a1"))
        try {
          const bytes = atob(value.slice(2).replace(/-/g, "+").replace(/_/g, "/"));
          const decoded = new TextDecoder().decode(Uint8Array.from(bytes, (each) => each.charCodeAt(0)));
          if (/^https?:\/\//.test(decoded)) return decoded;
        } catch {
          // It is no encoded address.
        }
    }
    return /^https?:$/.test(url.protocol) ? url.href : "";
  }

  const found = new Map();
  function add(element, link, heading) {
    const url = link && addressOf(link);
    const title = plain(heading ?? link);
    if (!url || !title || found.has(url)) return;
    const text = plain(element);
    const snippet = (text.startsWith(title) ? text.slice(title.length) : text.replace(title, "")).trim();
    found.set(url, { title, url, snippet: snippet.slice(0, 1000), site: new URL(url).hostname });
  }

  for (const element of document.querySelectorAll(selector)) {
    const heading = element.querySelector("h2, h3");
    const link = element.matches("a")
      ? element
      : (heading?.querySelector("a[href]") ?? heading?.closest("a[href]") ?? element.querySelector("a[href]"));
    // A result that is itself a link has its text beside it.
    const around = element.matches("a") ? (element.parentElement?.parentElement?.parentElement ?? element) : element;
    add(around, link, heading);
  }
  if (found.size === 0)
    for (const heading of document.querySelectorAll("h2, h3")) {
      const link = heading.querySelector("a[href]") ?? heading.closest("a[href]");
      if (link && new URL(addressOf(link) || location.href).hostname !== location.hostname)
        add(heading.parentElement ?? heading, link, heading);
    }
  if (found.size > 0) return [...found.values()];

  const asksForPerson =
    /\/sorry\/|captcha|antispider|\/verify|wappass/i.test(location.href) ||
    document.querySelector("form[action*='captcha' i], #captcha, iframe[src*='captcha' i]") ||
    /unusual traffic|验证码|安全验证|请输入验证/i.test(page);
  if (asksForPerson) return "blocked";
  if (/no results|did not match any|not find any results|没有找到|找不到|未找到|抱歉/i.test(page)) return "none";
  return null;
};
