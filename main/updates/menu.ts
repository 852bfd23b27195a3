/** Updates for those who ask in the menu: its item, and the message boxes that lead from there to the restart. */
import type { MenuItem, MessageBox, Shell } from '#desktop/shell.ts'
import { windowInSight } from '#main/quit/inSight.ts'
import type { HostTextKey } from '#main/texts/english.ts'
import type { HostTexts } from '#main/texts/texts.ts'
import type { UpdateHold } from '#main/quit/quit.ts'
import type { CoordinatorState, UpdateCoordinator, WaitChoice } from './coordinator.ts'

export interface UpdateMenuNeeds {
  shell: Pick<Shell, 'windows' | 'dialogs'>
  texts: Pick<HostTexts, 'hostTranslate'>
  /** The version that runs. */
  version: string
  /**
   * Asked anew for each menu item and each click. Null means this copy has no updates to offer;
   * the item then stays enabled, and a click says so.
   */
  coordinator(): UpdateCoordinator | null
  logError(context: string, error: unknown): void
}

type Problem = Extract<CoordinatorState, { phase: 'error' }>['problem']

/**
 * Being a Record over `Problem`, it stops compiling when the coordinator gains a problem that has
 * no text here.
 */
const problemTexts: Record<Problem, HostTextKey> = {
  check: 'update.check_failed',
  unpublished: 'update.unpublished',
  download: 'update.download_failed',
  mismatch: 'update.mismatch',
  space: 'engine.disk_full',
  install: 'update.install_failed',
}

export function createUpdateMenu({ shell, texts, version, coordinator, logError }: UpdateMenuNeeds) {
  const { hostTranslate } = texts
  // True while a chain of boxes is open, so a second click does nothing instead of opening another
  // chain.
  let isShowing = false

  /** The first button is the one that Enter presses, the last one closes the box. Answers which one it was. */
  async function ask(
    kind: MessageBox['kind'],
    box: () => { message: string; detail?: string; buttons: HostTextKey[] },
  ): Promise<HostTextKey | undefined> {
    const window = windowInSight(shell.windows)
    // The keys stay behind as `buttons` while only their translations go to the dialog, so callers
    // compare keys and work in any language.
    const { buttons, ...words } = box()
    const answer = await shell.dialogs.message(window?.closed ? null : window, {
      kind,
      title: 'Ridavuz',
      ...words,
      buttons: buttons.map((key) => hostTranslate(key)),
      default: 0,
      cancel: buttons.length - 1,
    })
    // The dialog answers with an index. With three buttons, closing the box gives 2, the key of
    // the last one; an index outside the list gives undefined, which callers treat like a refusal.
    return buttons[answer]
  }

  // Serves twice: as the `confirm` of `restartWhenQuiet` before a wait begins, and for a click
  // while one is under way.
  async function waitForWork({ commands }: UpdateHold): Promise<WaitChoice> {
    // Empty when something other than commands holds the restart. There is nothing to end then, so
    // the box has two buttons instead of three.
    const names = commands.join(', ')
    const answer = await ask('info', () => ({
      message: hostTranslate('update.busy'),
      // A server never ends by itself.
      ...(names
        ? {
            detail: hostTranslate('update.waits_for', { commands: names }),
            buttons: ['update.wait', 'workspace.stop_and_quit', 'update.not_now'],
          }
        : { detail: hostTranslate('update.busy_detail'), buttons: ['update.wait', 'update.not_now'] }),
    }))
    return answer === 'workspace.stop_and_quit' ? 'end' : answer === 'update.wait' ? 'wait' : null
  }

  /** Shows how things stand, and goes on from there as the person wants. */
  async function show(updates: UpdateCoordinator, state: CoordinatorState): Promise<void> {
    switch (state.phase) {
      case 'idle':
        // Another channel was chosen meanwhile, and not asked yet.
        if (!state.isLatest) return show(updates, await updates.check(true))
        await ask('info', () => ({
          message: hostTranslate('update.latest'),
          detail: hostTranslate('update.version', { version }),
          buttons: ['update.close'],
        }))
        return
      case 'available': {
        // Empty notes are filtered out, or the detail would begin with blank lines.
        const wants = await ask('info', () => ({
          message: hostTranslate('update.available', { version: state.version }),
          detail: [state.notes, hostTranslate('update.you_have', { version })].filter(Boolean).join('\n\n'),
          buttons: ['update.download', 'update.not_now'],
        }))
        // The state may have changed while the box was open. The coordinator downloads only if
        // this version is still the available one, and otherwise answers its current state, which
        // is shown next.
        return wants === 'update.download' ? show(updates, await updates.download(state.version)) : undefined
      }
      case 'ready': {
        const wants = await ask('info', () => ({
          message: hostTranslate('update.ready', { version: state.version }),
          detail: hostTranslate('update.ready_detail'),
          buttons: ['update.restart', 'update.later'],
        }))
        if (wants !== 'update.restart') return
        // It can wait for hours, and the menu has to answer meanwhile.
        updates
          .restartWhenQuiet(waitForWork)
          .then((next) => (next.phase === 'error' ? show(updates, next) : undefined))
          .catch((error) => logError('updates', error))
        return
      }
      case 'waiting': {
        const choice = await waitForWork(state)
        // 'wait' needs no call, because the wait is already running. `cancelWaiting` leads back to
        // 'ready', so the downloaded version can still be installed later.
        if (choice === 'end') updates.endCommands()
        else if (choice === null) updates.cancelWaiting()
        return
      }
      case 'error': {
        const again = await ask('warning', () => ({
          message: hostTranslate(problemTexts[state.problem]),
          buttons: state.problem === 'install' ? ['update.close'] : ['update.try_again', 'update.close'],
        }))
        // Trying again starts with a check, also after a failed download; the person then comes
        // back to the download through the 'available' box.
        return again === 'update.try_again' ? show(updates, await updates.check(true)) : undefined
      }
    }
  }

  async function checkForUpdatesFromMenu() {
    if (isShowing) return
    isShowing = true
    try {
      const updates = coordinator()
      if (updates) {
        const state = updates.state()
        // `check` asks the server only from 'idle', 'checking' or 'error'. From 'available' or
        // 'ready' it answers the state as it is, so a click reopens that box.
        await show(updates, state.phase === 'waiting' ? state : await updates.check(true))
      } else await ask('info', () => ({ message: hostTranslate('update.off'), buttons: ['update.close'] }))
    } catch (error) {
      logError('updates', error)
    } finally {
      isShowing = false
    }
  }

  function label(state: CoordinatorState | undefined): string {
    switch (state?.phase) {
      case 'checking':
        return hostTranslate('update.checking')
      case 'available':
        return hostTranslate('update.available_menu', { version: state.version })
      case 'downloading':
        return hostTranslate('update.downloading_menu', { version: state.version, percent: state.percent })
      case 'ready':
      case 'installing':
        return hostTranslate('update.ready_menu')
      case 'waiting':
        return hostTranslate('update.waiting_menu')
      // Also for 'error' and for a missing coordinator, whose state is undefined.
      default:
        return hostTranslate('update.check')
    }
  }

  return {
    updateMenuItem(): MenuItem {
      const state = coordinator()?.state()
      // 'waiting' stays enabled, since a click there is how the person ends the commands or calls
      // the restart off.
      const enabled = !state || !['checking', 'downloading', 'installing'].includes(state.phase)
      // Label and `enabled` are fixed when the item is built, so it has to be built again after a
      // state change; `run` reads the state at the click.
      return { id: 'update', label: label(state), enabled, run: () => void checkForUpdatesFromMenu() }
    },
  }
}
