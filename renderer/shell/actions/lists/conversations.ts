/** What can be done with a conversation as a whole. */
import { chordBinding } from '#core/keys/chords.ts'
import { isSessionPinned, setSessionsPinned } from '#renderer/foundation/state/shared/pinned.ts'
import {
  hasActiveTurn,
  isBusy,
  isManageable,
  isOwnThread,
  selectedRows,
  singleRow,
  unlessWorking,
} from '#renderer/shell/actions/facts.ts'
import {
  compactConversation,
  markConversationsRead,
  renameConversation,
  runOnRow,
  setConversationGoal,
} from '#renderer/shell/actions/runs/conversation.ts'
import { canExport, exportTranscript } from '#renderer/shell/actions/runs/exportTranscript.ts'
import { openForked } from '#renderer/shell/actions/runs/forks.ts'
import { copyWithNotice } from '#renderer/shell/actions/runs/outcomes.ts'
import type { Action, ActionTarget, CommandContext } from '#renderer/shell/actions/types.ts'

type Selection = ActionTarget<'conversation'>

/**
 * Shared by the entries below, so that they all take a conversation target.
 */
const on = ['conversation'] as const

/** Actions without `many` only ever get one. */
const theOne = ({ ids }: Selection) => ids[0]!

/**
 * The ids come from the rows that selectedRows finds, not straight from the target, so marking as
 * read and copying ids act on the same rows that their `when` looked at.
 */
const selectedIds = (context: CommandContext, target: Selection) => selectedRows(context, target).map(({ id }) => id)

/** The turn that counts is the selected conversation's, which need not be the open one. */
const isWorking = (context: CommandContext, target: Selection) =>
  theOne(target) === context.app.activeId ? hasActiveTurn(context) : selectedRows(context, target).some(isBusy)

export const conversationActions: Action<'conversation'>[] = [
  {
    id: 'conversation.export',
    on,
    label: 'actions.export_markdown',
    group: 18,
    slash: ['export'],
    hostSlash: true,
    when: canExport,
    run: exportTranscript,
  },
  {
    id: 'conversation.pin',
    on,
    label: 'actions.pin',
    // Unpin is named only when all the selected ones are pinned. With two pinned and one not, the
    // label says pin.
    menuLabel: ({ ids }) => (ids.every(isSessionPinned) ? 'actions.unpin' : 'actions.pin'),
    title: 'actions.pin_conversation',
    keys: chordBinding('Alt+Mod+P'),
    group: 10,
    slash: ['pin'],
    many: true,
    when: (context, target) => selectedRows(context, target).length > 0,
    // The same test as in menuLabel, so label and effect agree. If all are pinned, `!true` unpins
    // them all; in a mixed selection `!false` pins them all, and those already pinned stay so.
    run: (_, { ids }) => setSessionsPinned(ids, !ids.every(isSessionPinned)),
  },
  {
    id: 'conversation.read',
    on,
    label: 'actions.mark_read',
    title: 'actions.mark_read_conversation',
    keys: chordBinding('Alt+Mod+U'),
    group: 10,
    many: true,
    // One row with a `group` rules the whole selection out. Beyond that a single unread row is
    // enough: unread counts of 0 and 3 pass, 0 and 0 don't. With no rows `every` holds but `some`
    // fails, so nothing is offered.
    when(context, target) {
      const rows = selectedRows(context, target)
      return rows.every(({ group }) => !group) && rows.some(({ unread }) => unread > 0)
    },
    run: (context, target) => markConversationsRead(context, selectedIds(context, target)),
  },
  {
    id: 'conversation.rename',
    on,
    label: 'menu.rename',
    title: 'actions.rename_conversation',
    keys: chordBinding('Alt+Mod+R'),
    group: 11,
    slash: ['rename'],
    when: isManageable,
    // When singleRow finds no row, its empty answer is returned and nothing is renamed.
    run(context, target, argument) {
      const row = singleRow(context, target)
      return row && renameConversation(context, row, argument)
    },
  },
  {
    id: 'conversation.fork_all',
    on,
    label: 'actions.fork_all',
    title: 'actions.fork_conversation',
    letter: 'E',
    group: 11,
    slash: ['fork'],
    parent: 'fork',
    when: isOwnThread,
    // The thread call is made first and its result handed to openForked, which takes it from
    // there.
    run: (context, target) => openForked(context, context.s.threads.forkThread(context.api, theOne(target))),
  },
  {
    id: 'conversation.fork_fresh',
    on,
    label: 'actions.fork_fresh',
    title: 'actions.fork_fresh_conversation',
    letter: 'S',
    group: 11,
    parent: 'fork',
    when: isOwnThread,
    // Takes the same path as fork_all through openForked; only the thread call differs.
    run: (context, target) => openForked(context, context.s.threads.freshStart(context.api, theOne(target))),
  },
  {
    id: 'conversation.compact',
    on,
    label: 'actions.compact',
    letter: 'K',
    group: 11,
    menu: false,
    slash: ['compact'],
    // When isOwnThread says no, that is the answer and the working check isn't made. Otherwise
    // what unlessWorking answers is handed on as it is, so that it can differ from a plain no.
    when: (context, target) => isOwnThread(context, target) && unlessWorking(isWorking(context, target)),
    run: (context, target, argument) => compactConversation(context, theOne(target), argument),
  },
  {
    id: 'conversation.goal',
    on,
    label: 'goal.label',
    group: 11,
    menu: false,
    slash: ['goal'],
    when: isOwnThread,
    // There is no working check here, unlike for compacting, so a goal can be set while a turn is
    // running.
    run: (context, target, argument) => setConversationGoal(context, theOne(target), argument),
  },
  {
    id: 'conversation.copy_link',
    on,
    label: 'copy.link',
    title: 'actions.copy_conversation_link',
    letter: 'L',
    group: 18,
    parent: 'copy',
    // The id must be 1 to 128 letters, digits, underscores or hyphens, from start to end. A
    // missing row becomes the empty string, which fails because at least one character is needed;
    // 'a/b' fails because of the slash.
    when: (context, target) => /^[\w-]{1,128}$/.test(singleRow(context, target)?.id ?? ''),
    run: (context, target) => copyWithNotice(context, `ridavuz://c/${encodeURIComponent(theOne(target))}`),
  },
  {
    id: 'conversation.copy_id',
    on,
    label: 'copy.conversation_id',
    title: 'actions.copy_conversation_id',
    letter: 'I',
    group: 18,
    many: true,
    parent: 'copy',
    when: (context, target) => selectedRows(context, target).length > 0,
    // One id to a line and no line break at the end: 'a' and 'b' give two lines, a single id
    // stands bare.
    run: (context, target) => copyWithNotice(context, selectedIds(context, target).join('\n')),
  },
  {
    id: 'conversation.archive',
    on,
    label: 'menu.archive',
    title: 'actions.archive_conversation',
    keys: chordBinding('Alt+Mod+E'),
    group: 19,
    when: isManageable,
    // Archiving and deleting share runOnRow and differ in the action id they pass, so that string
    // must stay in step with the entry.
    run: (context, target) => runOnRow(context, theOne(target), 'conversation.archive'),
  },
  {
    id: 'conversation.delete',
    on,
    label: 'actions.delete',
    title: 'actions.delete_conversation',
    letter: 'D',
    keys: chordBinding('Mod+Backspace'),
    group: 20,
    danger: true,
    // Here the rows themselves say whether work is going on, even for the open conversation, where
    // isWorking would ask hasActiveTurn instead. Archiving has no such check.
    when: (context, target) =>
      isManageable(context, target) && unlessWorking(selectedRows(context, target).some(isBusy)),
    run: (context, target) => runOnRow(context, theOne(target), 'conversation.delete'),
  },
]
