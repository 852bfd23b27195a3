/** What the browser shows once the person has signed in. It may load nothing, so all it looks like stands inside it. */
import type { HostTexts } from '#main/texts/texts.ts'

export type SignInTexts = Pick<HostTexts, 'hostTranslate' | 'currentLocale'>

export interface CallbackPageCopy {
  lang: string
  tabTitle: string
  title: string
  body: string
  /** For whoever comes with another link than the one that is waited for. */
  refused: string
}

export const callbackPageCopy = ({ currentLocale, hostTranslate }: SignInTexts): CallbackPageCopy => ({
  lang: currentLocale(),
  tabTitle: hostTranslate('signin.back.tab'),
  title: hostTranslate('signin.back.title'),
  body: hostTranslate('signin.back.line'),
  refused: hostTranslate('signin.back.refused'),
})

const escaped = (text: string) => text.replace(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`)

/** The colours are those of the application's look. */
export const callbackPage = ({ lang, tabTitle, title, body }: CallbackPageCopy) => `<!doctype html>
<html lang="${lang}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${escaped(tabTitle)}</title>
<style>
:root { color-scheme: light dark; --ground: #f4f7fc; --water: #e2ebf7; --text: #162230; --muted: #45515f; --live: #146857 }
@media (prefers-color-scheme: dark) {
  :root { --ground: #05070b; --water: #0d1422; --text: #edf1f7; --muted: #b2bfcd; --live: #7fdfc8 }
}
body { min-height: 100vh; margin: 0; display: grid; place-content: center; justify-items: center; gap: 12px; padding: 24px;
  box-sizing: border-box; text-align: center; background: linear-gradient(var(--water), var(--ground) 75%) fixed;
  color: var(--text); font: 14px/22px "Geist Sans", system-ui, sans-serif }
svg { color: var(--live) }
h1 { margin: 0; font-size: 22px; line-height: 28px; font-weight: 550 }
p { margin: 0; color: var(--muted) }
</style>
</head>
<body>
<svg width="40" height="40" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="1.5" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true"><circle cx="12" cy="12" r="10"/><path d="m8 12.5 2.7 2.7L16 9.5"/></svg>
<h1>${escaped(title)}</h1>
<p>${escaped(body)}</p>
</body>
</html>
`
