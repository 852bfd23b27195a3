/** What can be done with the rest of a transcript: selected words, the agent's steps, what it asks leave for, people. */
import { chordBinding } from '#core/keys/chords.ts'
import { copyWithNotice } from '#renderer/shell/actions/runs/outcomes.ts'
import type { Action } from '#renderer/shell/actions/types.ts'

/**
 * Copies just the selected words, unchanged. It shares its menu key with message.copy, which is
 * for another kind of target.
 */
const selection: Action<'selection'> = {
  id: 'selection.copy',
  on: ['selection'],
  label: 'action.copy',
  menuKeys: chordBinding('Mod+C'),
  group: 29,
  palette: false,
  run: (context, { text }) => copyWithNotice(context, text),
}

/**
 * Showing and hiding can share one menu key because their conditions exclude each other, so a
 * target is offered one of them at most.
 */
const folding = { on: ['tools', 'approval'], menuKeys: chordBinding('Alt+V'), group: 40, palette: false } as const

const details: Action<'tools' | 'approval'>[] = [
  {
    ...folding,
    id: 'tools.details',
    label: 'action.show_details',
    // A null `toggle` means there is nothing to fold, and then neither entry is offered. Otherwise
    // `open` picks between them.
    when: (_, { toggle, open }) => toggle !== null && !open,
    run: (_, { toggle }) => toggle?.(),
  },
  {
    ...folding,
    id: 'tools.hide_details',
    label: 'action.hide_details',
    when: (_, { toggle, open }) => toggle !== null && open,
    // The same toggle as for showing; the state it starts from decides which way it goes.
    run: (_, { toggle }) => toggle?.(),
  },
]

const copying = { group: 48, palette: false, parent: 'copy' } as const

const toolCopies: Action<'tools'>[] = [
  {
    ...copying,
    id: 'tools.copy',
    on: ['tools'],
    label: 'copy.command',
    letter: 'M',
    // This and the next entry test opposite conditions and copy the same `text`. Only label and
    // letter differ, so a step offers exactly one of the two.
    when: (_, { command }) => command,
    run: (context, { text }) => copyWithNotice(context, text),
  },
  {
    ...copying,
    id: 'tools.copy_text',
    on: ['tools'],
    label: 'copy.text',
    letter: 'T',
    when: (_, { command }) => !command,
    run: (context, { text }) => copyWithNotice(context, text),
  },
  {
    ...copying,
    id: 'tools.copy_output',
    on: ['tools'],
    label: 'copy.output',
    letter: 'O',
    // Empty output counts as none, so an empty text is never offered for copying.
    when: (_, { output }) => Boolean(output),
    run: (context, { output }) => copyWithNotice(context, output ?? ''),
  },
]

const approvalCopy: Action<'approval'> = {
  ...copying,
  id: 'approval.copy',
  on: ['approval'],
  label: 'copy.command',
  letter: 'M',
  // For an approval `command` is the text to copy, whereas for tools it only tells what `text` is.
  when: (_, { command }) => Boolean(command),
  run: (context, { command }) => copyWithNotice(context, command ?? ''),
}

const mention: Action<'person'> = {
  id: 'person.mention',
  on: ['person'],
  label: 'menu.mention',
  letter: 'M',
  group: 50,
  palette: false,
  when: ({ composer }) => composer !== null,
  run: ({ composer }, { mention }) => composer?.insert(`@${mention} `),
}

export const toolActions: Action[] = [selection, ...details, ...toolCopies, approvalCopy, mention]
