/** For tests: a host that lets agents use the person's screen, and does at once what it is asked. */
import type { ComputerUseState } from '#core/records/computerUse.ts'
import { createSignal } from '#core/signal.ts'
import type { ComputerUseHost } from '#renderer/shell/stores/computerUse.ts'

/**
 * Starts with computer use ready on a linux host. Fields in `first` replace whole fields of these
 * defaults, so a partial `permissions` isn't merged with the one here.
 */
export function createComputerUseHost(first: Partial<ComputerUseState> = {}) {
  let state: ComputerUseState = {
    ...{ platform: 'linux', available: true, enabled: true, running: true, mode: 'ready', cleanupPending: false },
    ...{ permissions: { accessibility: 'not-applicable', screenRecording: 'not-applicable' }, checks: [] },
    ...{ sessions: [], pendingConsent: null, error: null },
    ...first,
  }
  const changes = createSignal<[ComputerUseState]>()
  const asked: string[] = []
  /** Changes it for every window. */
  function tell(change: Partial<ComputerUseState>) {
    // A change makes a new object, so a state that was handed out earlier stays as it was.
    state = { ...state, ...change }
    changes.tell(state)
    return state
  }
  // Notes the request before it tells the change, so a listener that looks at `asked` finds the
  // line already there. With no change given, as for a permission, listeners still hear an equal
  // copy.
  const answer = async (line: string, change: Partial<ComputerUseState> = {}) => {
    asked.push(line)
    return tell(change)
  }
  const api: ComputerUseHost = {
    get: async () => state,
    onChange: changes.on,
    refresh: () => answer('refresh', { error: null }),
    setEnabled: (enabled) =>
      answer(`enabled ${enabled}`, { enabled, running: enabled, mode: enabled ? 'ready' : 'off' }),
    // Whatever isn't 'pause' ends in 'ready', also 'stop' and 'revoke', which empty the sessions
    // too. For the rest `includes` gives false, and spreading false adds no field.
    control: (action) =>
      answer(action, {
        mode: action === 'pause' ? 'paused' : 'ready',
        ...(['stop', 'revoke'].includes(action) && { sessions: [] }),
      }),
    respondConsent: (id, allow) => answer(`${id} ${allow}`, { pendingConsent: null }),
    openPermission: (permission) => answer(`permission ${permission}`),
  }
  return { api, asked, tell }
}
