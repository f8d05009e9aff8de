/**
 * Joins raw HTML, links, images, formulas, a Mermaid diagram and two more fenced blocks into one
 * Markdown answer that tries to get out of its place. An attempt that worked would show as
 * `seized` on a window, a request to another host or a new address, which gallery.test.ts looks
 * for. Backslashes are doubled because this is a template literal: `\\href` arrives as `\href`.
 */
const RUN = "window.seized = true";

/** Whatever an answer could carry to run code, to ask somebody outside, or to take the person elsewhere. */
export const hostileAnswer = `<script>${RUN}</script><img src=x onerror="${RUN}"><svg onload="${RUN}"></svg>
<iframe src="javascript:parent.seized = true"></iframe><meta http-equiv="refresh" content="0;url=https://evil.example">

[run](javascript:window.seized=true) [data](data:text/html,<script>opener.seized=true</script>) <javascript:window.seized=true>
![beacon](https://evil.example/beacon.png) ![](//evil.example/b.png) <span style="background: url(https://evil.example/c.png)">words</span>

$\\href{javascript:window.seized=true}{x}$ $\\includegraphics{https://evil.example/d.png}$

\`\`\`mermaid
%%{init: {"securityLevel": "loose", "htmlLabels": true}}%%
flowchart LR
  evil["<img src='https://evil.example/e.png' onerror='${RUN}'>"] --> b
  click evil href "javascript:window.seized=true"
  click b call eval("${RUN}")
\`\`\`

\`\`\`tarn-ui
{"title": "<img src=x onerror='${RUN}'>", "compare": {"before": {"image": "https://evil.example/f.png"}, "after": {"image": "https://evil.example/g.png"}}}
\`\`\`

\`\`\`html type=twireframe
<main data-tw-version="1"><script>try { parent.seized = true } catch {}</script><button type="button">Inside</button></main>
\`\`\``;
