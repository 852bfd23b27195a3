import { placementOf } from '#renderer/foundation/cloud/placement.ts'
import { getPlacesSnapshot } from '#renderer/foundation/cloud/stores.ts'
import type { Action, CommandContext } from '#renderer/shell/actions/types.ts'

const find = (what: string) => document.querySelector<HTMLElement>(what)

/** What isn't there after so many frames won't come. */
const mostFrames = 120

const nextFrame = () => new Promise(requestAnimationFrame)

async function appears(what: string) {
  for (let frame = 0; frame < mostFrames && !find(what); frame++) await nextFrame()
  return find(what)
}

/** Presses the button of the row that the overview shows. */
async function press({ openPane }: CommandContext, which: 'continue' | 'back') {
  openPane('overview')
  const section = await appears('[data-overview-section="environment"] h2 > button')
  if (section?.ariaExpanded === 'false') section.click()
  const button = `[data-placement="${which}"]`
  await appears(button)
  // In a narrow window the panel takes the focus once it is open, and that closes what has opened before.
  await nextFrame()
  await nextFrame()
  find(button)?.click()
}

/** What the cloud has is there, whether or not the overview has asked about it. */
function canComeBack(context: CommandContext) {
  const placement = placed(context)
  if (placement) return placement.state === 'moved' && !placement.shared
  const meta = context.conversation?.meta
  const isAlone = meta?.role === 'owner' && !meta.membershipRevision
  return isAlone && meta.conversationId !== null && getPlacesSnapshot().placement
}

const placed = ({ conversation }: CommandContext) => placementOf(conversation?.id ?? null)

export const placementActions: readonly Action<'app'>[] = [
  {
    on: ['app'],
    id: 'placement.continue',
    label: 'placement.action.continue',
    group: 1,
    when: (context) =>
      context.conversation !== null &&
      context.conversation.meta.conversationId === null &&
      placed(context)?.state !== 'moved' &&
      context.signedIn &&
      getPlacesSnapshot().placement,
    run: (context) => press(context, 'continue'),
  },
  {
    on: ['app'],
    id: 'placement.back',
    label: 'placement.action.back',
    group: 1,
    when: canComeBack,
    run: (context) => press(context, 'back'),
  },
]
