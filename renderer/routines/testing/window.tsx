/** For tests: a window with the routines page and its dialogs, and no more. */
import '#core/look/index.css'
import { onTestFinished } from 'vitest'
import '#renderer/shell/register.ts'
import '#renderer/sidebar/register.ts'
import '#renderer/routines/register.ts'
import { ShellServices } from '#renderer/shell/notices/ShellServices.tsx'
import { RoutineDialogsSlot, RoutinesSlot } from '#renderer/shell/slots.ts'
import { closeRoutineHistory } from '#renderer/shell/stores/routineHistory.ts'
import { closeRoutines, openRoutines, setRoutinesAsk, useRoutinesOverlay } from '#renderer/shell/stores/routines.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { createRoutineWorld } from './engine.ts'

/**
 * The page is there while its overlay is open, but the slot for dialogs is always drawn, so a
 * dialog does not need the page behind it.
 */
function Page() {
  const open = useRoutinesOverlay(({ open }) => open)
  return (
    <div className="water" style={{ height: '100vh' }}>
      <ShellServices />
      {open && <RoutinesSlot />}
      <RoutineDialogsSlot />
    </div>
  )
}

type Engine = ReturnType<typeof createRoutineWorld>

/** `more` of the host's state. */
export function showRoutines(prepare: (engine: Engine) => void = () => {}, more = {}): Engine {
  // The engine is filled by `prepare` before anything is drawn, so the first requests already find
  // the test's routines.
  const engine = createRoutineWorld()
  // Added ahead of `prepare`, which can therefore name 'notes' as a place to report to.
  engine.world.thread('notes', { title: 'Notes for release 2.8', workspace: '/work' })
  prepare(engine)
  // What is written is kept for each person.
  const state = hostState(more, crypto.randomUUID())
  showInWindow(<Page />, { world: engine.world, state })
  openRoutines()
  // These stores live outside the window and would outlast the test. Without the reset, the next
  // one could start with the page, a question or a history open.
  onTestFinished(() => {
    closeRoutines()
    setRoutinesAsk(null)
    closeRoutineHistory()
  })
  // Handed back so that the test can change answers later and read `changes`.
  return engine
}
