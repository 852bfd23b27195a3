/** What all pages look like that people see in their browser. */
import { type Answer, ok } from '#platform/http/route.ts'

export function page(title: string, inside: string): Answer {
  return {
    ...ok(`<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width">
    <title>${title}</title>
    <link rel="icon" href="data:,">
    <script src="/look/theme.js"></script>
    <link rel="stylesheet" href="/look/signIn.css">
  </head>
  <body class="water">
    <main>
      ${creature}
      ${inside}
    </main>
  </body>
</html>
`),
    headers: {
      'content-type': 'text/html; charset=utf-8',
      // The answer to the form leads back to the application, which listens on a port of its own.
      'content-security-policy':
        "default-src 'none'; script-src 'self'; style-src 'self'; font-src 'self'; img-src data:; form-action 'self' http://127.0.0.1:*; frame-ancestors 'none'; base-uri 'none'",
      'referrer-policy': 'no-referrer',
      'x-content-type-options': 'nosniff',
    },
  }
}

export const message = (title: string, body: string) => `
      <h1>${title}</h1>
      <p>${body}</p>`

export const quoted = (words: string) => words.replace(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`)

/** The Vuzez, as everywhere in the application: a body of dots. */
const rows = [
  [23.2, 34.5, 3, 0.99],
  [36.6, 11.3, 5, 0.85],
  [50, 19, 5, 0.71],
  [63.4, 11.3, 5, 0.57],
  [76.8, 34.5, 3, 0.43],
] as const
const creature = `<svg class="creature" width="48" height="48" viewBox="5 9 82.3 82" aria-hidden="true">${rows
  .map(([y, x, count, light]) => {
    const dots = Array.from({ length: count }, (_, at) => `M${x + at * 15.5} ${y}h0`).join('')
    return `<path d="${dots}" stroke="currentColor" stroke-linecap="round" stroke-width="12.4" opacity="${light}"/>`
  })
  .join('')}</svg>`
