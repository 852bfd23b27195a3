/*
 * Declares the actions for opening the agent's folder in another program and for saving a file.
 * The two saving actions exclude each other through isShared: one has the host read a workspace
 * file, the other reads through the shared conversation's commands. Either shows a toast only if
 * there is a notice.
 */
import { chordBinding } from '#core/keys/chords.ts'
import { saveFileKey } from '#renderer/foundation/state/shared/files.ts'
import { openInPreferred } from '#renderer/foundation/state/shared/openIn.ts'
import { isShared } from '#renderer/shell/actions/facts.ts'
import { orNotDone } from '#renderer/shell/actions/runs/outcomes.ts'
import type { Action } from '#renderer/shell/actions/types.ts'
import { saveCloudFileCopy, saveWorkspaceFileCopy } from './saving.ts'

export const openFolder: Action<'app'> = {
  id: 'workspace.open_in',
  on: ['app'],
  group: 0,
  label: 'actions.open_in',
  keys: chordBinding('Shift+Mod+O'),
  terms: ['open', 'editor', 'finder'],
  // Comparing with false also rules out having no workspace at all, where missing would be
  // undefined.
  when: ({ api, app }) => api.openIn !== undefined && app.workspace?.missing === false,
  run: (context) => orNotDone(context, () => openInPreferred(context.api, context.app.workspace?.folder ?? null)),
}

const file = { on: ['file'], group: 61 } as const

/**
 * Folders are told by their trailing slash alone: "docs/" is one, "docs" isn't. They can't be
 * saved as a copy.
 */
const isFolder = ({ path }: { path: string }) => path.endsWith('/')

/** From this computer, where the agent works, to a place of the person's choice. */
export const saveCopy: Action<'file'> = {
  ...file,
  id: 'file.save_copy',
  label: 'files.save_copy',
  when: (context, target) => !isFolder(target) && !isShared(context),
  async run({ api, app, s }, { path }) {
    const notice = await saveWorkspaceFileCopy(api, path, app.readThread)
    if (notice) s.toast(notice.title)
  },
}

/** From wherever a shared conversation works. */
export const saveToComputer: Action<'file'> = {
  ...file,
  id: 'file.save_to_computer',
  label: saveFileKey(),
  when: (context, target) => !isFolder(target) && isShared(context),
  async run({ api, conversation, s }, { path }) {
    // Without a conversation there is no notice, so the action ends silently, as it does after a
    // cancelled save.
    const notice = conversation && (await saveCloudFileCopy(api, conversation.commands.readFile, path))
    if (notice) s.toast(notice.title)
  },
}
