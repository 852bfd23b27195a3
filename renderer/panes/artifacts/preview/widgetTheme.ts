/** The look of the application, as documents in a frame can take it up. */

/** The names that documents know, and where their colours come from. */
const sources = {
  '--background': '--surface',
  '--content': '--panel',
  '--card': '--glass-solid-fill',
  '--sidebar': '--outside',
  '--card-border': '--card-border',
  '--border': '--line',
  '--foreground': '--text',
  '--muted-foreground': '--muted',
  '--placeholder': '--disabled',
  '--code-foreground': '--subagent',
  '--primary': '--button',
  '--primary-foreground': '--button-text',
  '--secondary': '--selected',
  '--secondary-foreground': '--text',
  '--accent': '--accent',
  '--link': '--accent',
  '--success': '--live',
  '--warning': '--attention',
  '--error': '--danger',
  '--chart-1': '--accent',
  '--chart-2': '--live',
  '--chart-3': '--attention',
  '--chart-5': '--danger',
}

/** Charts need more colours than the application has. */
const own = {
  dark: { '--chart-4': '#c4b5fd', '--chart-6': '#67e8f9' },
  light: { '--chart-4': '#6d28d9', '--chart-6': '#0e7490' },
}

/**
 * A page that asks for none of these names, or says itself what they are, has colours of its own. They count on white, as
 * everybody else shows it.
 */
export function themeFor(html: string) {
  const { theme, vars } = widgetTheme()
  const names = `(?:${Object.keys(vars).join('|')})`
  const isOurs = new RegExp(`${names}(?![\\w-])`).test(html) && !new RegExp(`${names}\\s*:`).test(html)
  return isOurs ? { theme, vars } : { theme: 'light' }
}

function widgetTheme() {
  const root = document.documentElement
  const theme = root.dataset.theme === 'light' ? 'light' : 'dark'
  const look = getComputedStyle(root)
  const vars = Object.entries(sources).map(([name, source]) => [name, look.getPropertyValue(source).trim()])
  return { theme, vars: { ...Object.fromEntries(vars), ...own[theme] } }
}
