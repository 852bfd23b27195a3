/**
 * Puts a theme and CSS variables onto the document's root element. Both come unchecked, so each is
 * tested by itself: a bad one is passed over, and the others still apply.
 */
interface WidgetTheme {
  theme?: unknown
  vars?: unknown
}

/** What comes with a colour must not become another rule. */
const isValue = (value: unknown): value is string =>
  typeof value === 'string' && value.trim() !== '' && !/[;{}<>\r\n]/.test(value.trim())

export function applyWidgetTheme({ theme, vars }: WidgetTheme): void {
  const { dataset, style } = document.documentElement
  if (theme === 'dark' || theme === 'light') {
    dataset.theme = theme
    style.colorScheme = theme
  }
  // Without a plain object of variables, those set earlier stay.
  if (typeof vars !== 'object' || vars === null || Array.isArray(vars)) return
  for (const [name, value] of Object.entries(vars)) {
    if (/^--[a-z0-9-]+$/i.test(name) && isValue(value)) style.setProperty(name, value.trim())
  }
}
