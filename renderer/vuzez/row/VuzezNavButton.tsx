/** The Vuzez's row, as things stand in this window. */
import { useApp, useLayout } from '#renderer/foundation/state/contexts.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { ActionMenu } from '#renderer/shell/actions/ActionMenus.tsx'
import { FullViewSlot } from '#renderer/shell/slots.ts'
import { toggleVuzezFullView } from '#renderer/shell/stores/vuzezView.ts'
import { VuzezRow } from './VuzezRow.tsx'

export function VuzezNavButton({ collapsed }: { collapsed: boolean }) {
  useLocale()
  const { name, caption, mark, state, unread, runningJobs, target, needs, homeId } = useApp(({ vuzez }) => vuzez)
  // Without the check for null, a Vuzez that has no home yet would be marked as the current page
  // whenever no conversation is open either.
  const isHome = useApp(({ activeId }) => homeId !== null && activeId === homeId)
  const openVuzez = useApp(({ openVuzez }) => openVuzez)
  const openJob = useApp(({ openJob }) => openJob)
  const isDocked = useLayout(({ medium }) => medium)
  const setLeft = useLayout(({ setLeft }) => setLeft)

  const news = unread > 0 ? translatePlural('vuzez.unread', unread) : undefined
  // Jobs are left out while the Vuzez itself is running; the tooltip then has the unread count at
  // most.
  const work = runningJobs > 0 && state !== 'running' ? translatePlural('vuzez.running', runningJobs) : undefined

  /** A drawer would cover what was asked for. */
  function uncover() {
    if (!isDocked) setLeft(false)
  }

  // A waiting job, unread news or an empty slot for the full view lead to openVuzez. Only when
  // none of these holds does a press toggle the full view, so news is never passed over for it.
  // VuzezRow doesn't call this while it opens its list; a choice from there goes through choose.
  function open() {
    uncover()
    if (target.kind === 'job' || unread > 0 || !isFilled(FullViewSlot)) openVuzez()
    else toggleVuzezFullView()
  }

  function choose(id: string) {
    uncover()
    openJob(id)
  }

  return (
    <VuzezRow
      {...{ name, caption, mark, unread, needs, collapsed }}
      description={news && work ? translate('common.pair', { a: news, b: work }) : (news ?? work)}
      target={target.kind}
      current={isHome}
      menu={<ActionMenu target={{ kind: 'vuzez' }} name={name} />}
      onOpen={open}
      onChoose={choose}
    />
  )
}
