/**
 * All choices that pages keep, a line each: what isn't here can't be read or written. They lie in the browser's storage
 * under "ridavuz." and their name; a star stands for what tells one folder, person or conversation from another. Nothing
 * that a restart makes anew may be part of a name.
 *
 * The browser writes them down within a minute, so a crash can take the last ones. What a person wrote, and what must
 * happen only once, is no choice: it goes into the page database (`records.ts`).
 */
export interface Choice {
  /**
   * Whose it is. Without: of all windows. 'window': each has its own, also after a reload, and a new one begins with the
   * last of any. 'visit': of one window, and gone with it.
   */
  of?: 'window' | 'visit'
  /** Other windows follow a change at once. The others see it when they load, or when they look. */
  live?: true
  /** Entries of a list; what is too much falls off its end. */
  most?: number
  /**
   * Each person has their own, and it ends with their account. Behind the star then stands the person, or a JSON list with
   * them in it; a choice without a star is a record by such names.
   */
  person?: true
}

export const choices = {
  // Look and language
  theme: { live: true },
  appearance: { live: true },
  locale: { live: true },
  /** What a window says that can’t begin, as it can’t fetch its texts: see `public/trouble.js`. */
  trouble: {},
  'vuzez-still': { live: true },
  'vuzez.name': { live: true },
  'vuzez.color': { live: true },
  glass: { live: true },
  soundscape: { live: true },
  'ocean-life': { live: true },
  'vuzez-visits': { live: true },
  'interface-layout': { live: true },
  'notify.ready_sound': {},
  'notify.ready_sound.migrated': {},

  // What is open: by folder and person, and the plain ones where there is no folder
  'workspace-view.*': { of: 'window', person: true },
  active: {},
  pane: {},
  'right-open-v2': {},
  'vuzez-home-2': {},
  'window-closed-at': {},

  // Folders, agents and models
  'trust-skipped': { most: 50 },
  'agent-names': {},
  'agent-models': {},
  'agent-thought-levels': {},
  'connect.agents': {},
  'config-changed': { live: true },
  'open_in.preferred': {},
  efforts: {},
  'default-effort': {},
  'agent-choice': {},
  'model-preferences': { live: true, person: true },
  'model-recents': { most: 5, person: true },
  'cloud-routes': { live: true, person: true },
  'cloud-route-defaults': { live: true, person: true },
  'cloud-start:*': { person: true },
  'branch-prefix': {},
  'local-projects:*': { live: true, person: true },
  'project-local-folders:*': { live: true, person: true },
  'account-project-names:*': { live: true, person: true },
  'crew.*': { live: true, person: true },

  // When accounts end that their people have given up
  'account-ends:*': { live: true, person: true },

  // Conversations and their list
  'cloud-failure-notice:*': { live: true, person: true },
  'sessions.pinned': { live: true },
  'sessions.returned': { live: true, most: 12 },
  'sessions.changed': { live: true },
  'sessions.missing': { of: 'window', most: 12 },
  'sessions.grouping': {},
  'sessions.order': {},
  'sessions.order:*': { most: 500, person: true },
  'sessions.view': {},
  'sessions.source': {},
  'sessions.shut': {},
  'sessions.hidden:*': { live: true, person: true },
  'sidebar-items-v2': {},
  'sidebar-items-v3': { live: true },
  'archive-idle': { live: true },
  'archive-idle-ran': {},
  'declined-invites:*': { most: 100, person: true },
  'needs_you.v1.*': { of: 'visit' },
  stopped: { live: true, most: 50 },

  // Work that runs by itself
  'tasks.done': { most: 500 },
  'fleet-models.*': { live: true, person: true },
  'routines.hidden': { live: true },

  // What conversations have made
  'artifacts-view': {},
  'artifacts-opened': { most: 500 },
  'artifacts-local-index:*': { most: 200, person: true },

  // Work that several agents do
  'fleet.team.*': { person: true },

  // All work
  'work-sort': {},
  'work-status': {},
  'work-grouping': {},
  'work-environment': {},
  'work-pinned': { live: true, most: 200 },
  'work-collapsed': { live: true },
  'work-worktree-isolation': {},
  'work-coordinator': {},

  // Writing, and the right side
  'send-key': { live: true },
  'mid-turn-enter': { live: true },
  'shortcut-overrides': { live: true },
  'tts-voice': { live: true },
  'follow-agent': {},
  'workpane.split': {},
  'workpane.splitPercent': {},
  'usage-card': {},
  'floating.folder': {},

  // Reviewing changes
  'review.places': { of: 'window', most: 50 },
  'review.diff_layout': { live: true },
  'review.diff_wrap': { live: true },
  'review.whole_file': { live: true },
  'review-base:*': { live: true },
  'review-viewed:*': { live: true },

  // What the agent can use
  removedMarketplaces: { most: 100 },
  'account.connector-oauth': { of: 'visit' },
} as const satisfies Record<string, Choice>

type Named<Name> = Name extends `${infer Start}*` ? `${Start}${string}` : Name

export type PrefKey = Named<keyof typeof choices>

const lines = new Map<string, Choice>(Object.entries(choices))

export function choiceOf(key: PrefKey): Choice {
  const exact = lines.get(key)
  if (exact) return exact
  for (const [name, choice] of lines) if (name.endsWith('*') && key.startsWith(name.slice(0, -1))) return choice
  return {}
}
