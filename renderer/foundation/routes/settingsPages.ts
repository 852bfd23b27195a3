/** The pages of the settings, and the older names that lead to them. */

export const SETTINGS_PAGES = [
  'general',
  'application',
  'appearance',
  'shortcuts',
  'notifications',
  'models',
  'browser',
  'project',
  'unassigned',
  'account',
] as const

/** Those of the person's organization, with the words by which a search finds them. */
export const ORGANIZATION_PAGES = {
  'org-overview': ['organization', 'org', 'team', 'company', 'overview'],
  'org-members': ['organization', 'org', 'members', 'people', 'invite', 'roles', 'seats', 'admin'],
  'org-sign-in': ['organization', 'org', 'sign-in', 'sso', 'saml', 'oidc', 'domain', 'login'],
  'org-policies': [
    'organization',
    'org',
    'policies',
    'policy',
    'allowlist',
    'restrict',
    'connectors',
    'models',
    'limits',
  ],
  'org-audit': ['organization', 'org', 'audit', 'log', 'events', 'history', 'activity'],
  'org-usage': ['organization', 'org', 'usage', 'spend', 'cost', 'billing', 'limits'],
} as const satisfies Record<string, readonly string[]>

/**
 * Taken from the keys above, so a page added there is known to the type and to the checks.
 */
export type OrganizationPageId = keyof typeof ORGANIZATION_PAGES
export type SettingsPageId = (typeof SETTINGS_PAGES)[number] | OrganizationPageId

/**
 * hasOwn, since `in` would also accept inherited names such as "toString".
 */
export const isOrganizationPage = (name: string): name is OrganizationPageId => Object.hasOwn(ORGANIZATION_PAGES, name)

/**
 * True for "project" as well, though the parser wants a key for that one.
 */
export const isSettingsPage = (name: string): name is SettingsPageId =>
  (SETTINGS_PAGES as readonly string[]).includes(name) || isOrganizationPage(name)

interface Target {
  page: SettingsPageId
  row?: string
}

/**
 * Looked up before the pages themselves, so a name in both lists, such as "account", is answered
 * from here. A row given here is a default that a row in the address replaces.
 */
const aliases: Readonly<Record<string, Target>> = {
  work: { page: 'general' },
  tools: { page: 'general' },
  trust: { page: 'general', row: 'permission_posture' },
  appearance: { page: 'appearance' },
  computer: { page: 'application', row: 'this_computer' },
  environments: { page: 'account', row: 'cloud_environments' },
  account: { page: 'account' },
  advanced: { page: 'application', row: 'updates' },
}

/**
 * Hands out the entry itself, not a copy; the callers spread it into a new route and must not
 * change it. Undefined means that the name may still be a page.
 */
export function settingsAlias(name: string): Target | undefined {
  return Object.hasOwn(aliases, name) ? aliases[name] : undefined
}
