/** What an app learns of the application around it, in the protocol's own words. */

/** Beside the conversation, or under the call in it. */
export type McpAppPlacement = 'inline' | 'panel'

/** The protocol refuses names that it doesn't know: one more, and no app starts. */
const sources = {
  '--color-background-primary': '--surface',
  '--color-background-secondary': '--card-fill',
  '--color-text-primary': '--text',
  '--color-text-secondary': '--muted',
  '--color-border-primary': '--line',
  '--color-ring-primary': '--accent',
  '--font-mono': '--font-mono-family',
}

/** What comes with a colour must not become another rule, or fetch anything. */
const isValue = (value: string) => value !== '' && !/[;{}<>\r\n]|url\s*\(/i.test(value)

export function readMcpAppHostContext(placement: McpAppPlacement) {
  const look = getComputedStyle(document.documentElement)
  const variables = Object.entries(sources)
    .map(([name, source]) => [name, look.getPropertyValue(source).trim()] as const)
    .filter(([, value]) => isValue(value))
  return {
    theme: document.documentElement.dataset.theme === 'light' ? 'light' : 'dark',
    displayMode: placement === 'panel' ? 'fullscreen' : placement,
    availableDisplayModes: ['inline', 'fullscreen'],
    styles: { variables: Object.fromEntries(variables) },
  }
}
