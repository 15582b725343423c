/** How the small windows look, in the colours of the application. They follow the desktop's light or dark. */
export const windowStyle = `
:root {
  color-scheme: light dark;
  --bg: light-dark(#fafafa, #171717);
  --fg: light-dark(#242424, #eeeeee);
  --muted: light-dark(#5a5a5a, #b8b8b8);
  --line: light-dark(#d8d8d8, #424242);
  --soft: color-mix(in srgb, var(--fg) 10%, transparent);
  --hover: light-dark(#ebebeb, #262626);
  --focus: light-dark(#242424, #f1f93b);
  --sans: 'Geist Variable', system-ui, sans-serif;
  --mono: 'Geist Mono Variable', ui-monospace, monospace;
}
* { box-sizing: border-box; margin: 0 }
html, body { height: 100% }
body {
  display: flex; flex-direction: column; overflow: hidden;
  background: var(--bg); color: var(--fg); font: 13px/20px var(--sans);
  cursor: default; user-select: none;
}
main { flex: 0 1 auto; min-height: 0; overflow: auto; padding: 20px 20px 16px }
footer { flex: none; display: flex; flex-wrap: wrap; align-items: center; gap: 8px; padding: 0 20px 20px }
header { display: flex; align-items: center; gap: 12px }
header svg {
  flex: none; width: 28px; height: 28px; padding: 6px; border-radius: 8px;
  background: light-dark(#f1f93b, #33341c); color: light-dark(#171717, #f1f93b);
}
h1 { font-size: 16px; line-height: 24px; font-weight: 600; text-wrap: balance }
h2 { margin-top: 16px; font-size: 14px; font-weight: 600 }
b { font-weight: 500 }
small { display: block; color: var(--muted); font-size: 12px; line-height: 16px; text-wrap: pretty }
dl { margin-top: 12px; color: var(--muted) }
dt, dd { display: inline }
dl div { max-height: 60px; overflow: auto; overflow-wrap: anywhere }
dd b { color: var(--fg); unicode-bidi: isolate }
pre {
  max-height: 262px; margin: 12px 0; padding: 12px 16px; overflow: auto; border-radius: 8px;
  background: var(--fg); color: color-mix(in srgb, var(--bg) 62%, var(--fg));
  font: 13px/20px var(--mono); white-space: pre-wrap; overflow-wrap: anywhere;
  direction: ltr; unicode-bidi: bidi-override; user-select: text; cursor: text;
  scrollbar-color: color-mix(in srgb, var(--bg) 45%, var(--fg)) transparent;
}
pre * { unicode-bidi: bidi-override }
pre b { color: var(--bg); font-weight: 600 }
pre mark { padding: 1px 2px; border-radius: 2px; background: #c62828; color: #fff }
button {
  height: 32px; padding: 0 12px; border: 1px solid var(--line); border-radius: 8px;
  background: none; color: inherit; font: 500 14px/20px var(--sans); white-space: nowrap;
}
button:hover { background: var(--hover) }
button:disabled { background: none; opacity: 0.5 }
:focus-visible { outline: 2px solid var(--focus); outline-offset: 1px }
/* Enlarged: everything scrolls together, since the buttons alone would fill the window. */
@media (max-width: 400px) {
  body { display: block; overflow: auto }
  main { overflow: visible }
  main pre { max-height: none }
  footer small { flex: 1 0 100% !important }
}
`

export const questionMarkup = `
<main id="question">
  <style>
    main small { white-space: pre-line }
    header + small { margin-top: 8px; font-size: 13px; line-height: 20px }
    footer button { flex: 1 1 0 }
  </style>
  <header>
    <svg viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round"
      stroke-linejoin="round" aria-hidden="true"><path d="M4 5s6 4.4 6 6-6 6-6 6M12 19h8"/></svg>
    <h1></h1>
  </header>
</main>`
