/** What a translator holds to, so that a language is written as by one hand. The check knows as much of it as it can. */
export interface Writing {
  /** Its quotation marks. */
  quotes: string
  /** How it speaks to the person, everywhere. */
  address: string
  /** Words of another form of address, or of another country. */
  never?: string
  cyrillic?: true
  /** Written without spaces between words. */
  joined?: true
  /** Its signs at the end of a sentence, as patterns. */
  stop?: string
  question?: string
  colon?: string
  /**
   * One word for each thing. What all of its forms begin with stands before a bar, and a stem that changes is written
   * twice: "sesj|a", "větev/větv|e".
   */
  terms: Readonly<Record<Term, string>>
  /** How a button, a question, a state, work in progress, a failure and an empty list are put. */
  examples: Readonly<Record<Example, string>>
}

/**
 * How the program's own things are called in English. What has a pattern is one thing wherever an English text names it,
 * and the translation must have its term; the others are everyday words as well.
 */
export const terms = {
  session: 'sessions?',
  conversation: null,
  chat: null,
  message: 'messages?(?! everyone)',
  reply: null,
  /** All that follows from one message. */
  turn: null,
  agent: 'agents?',
  vuzez: 'vuzez|ossels',
  specialist: 'specialists?',
  instructions: null,
  memory: null,
  skill: 'skills?',
  /** Work that several agents do together. */
  mission: 'missions?',
  /** All that can take part in missions. */
  fleet: 'fleets?',
  task: 'tasks?',
  automation: 'automations?',
  /** Asking later how things are going. */
  check_in: 'check-ins?',

  approval: 'approvals?',
  approve: null,
  allow: null,
  deny: null,
  permission: 'permissions?',
  /** What keeps commands away from the rest of the computer. */
  isolation: 'isolation',

  folder: 'folders?',
  file: 'files?',
  workspace: 'workspaces?',
  project: 'projects?',
  repository: 'repo|repository|repositories',
  branch: 'branch|branches',
  worktree: 'worktrees?',
  commit: null,
  pull_request: 'pull requests?',
  change: null,
  review: null,
  draft: null,
  artifact: 'artifacts?',
  /** Going on from one point of a session in another. */
  fork: null,

  model: 'models?',
  provider: 'providers?',
  token: 'tokens?',
  thinking: null,
  context: null,

  plugin: 'plugins?',
  connector: 'connectors?',
  hook: 'hooks?',
  catalog: 'catalogs?',
  tool: 'tools?',
  command: 'commands?',
  /** What an agent is told and may do. */
  profile: 'profiles?',

  environment: 'environments?',
  terminal: 'terminals?',
  browser: 'browsers?',
  computer_use: 'computer use',
  sidebar: 'sidebar',
  settings: 'settings',
  /** The place for plugins, connectors, skills and models. */
  customize: null,
  shortcut: 'shortcuts?',
  notification: 'notifications?',
  account: 'accounts?',
  organization: 'organizations?',
  sign_in: null,
  queue: null,
  archive: null,
  pin: null,
} satisfies Record<string, string | null>

export type Term = keyof typeof terms

export type Example =
  | 'actions.delete_conversation'
  | 'hooks.delete_title'
  | 'actions.deleted'
  | 'sessions.loading'
  | 'workspace.failed'
  | 'projects.recents.none'
