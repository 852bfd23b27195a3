/*
 * Shows what a conversation has made as a strip of buttons above a preview of one of them. The
 * list is read from the conversation, its latest plan and the thread's folder; the choice comes
 * from the work pane's store. A click on a button writes the choice to that store, and it returns
 * through `chosen` to both the list and the item in view. A null list means that there is no
 * conversation, an empty one that nothing has been made yet, and the two look different.
 */
import { type ReactNode, useId, useMemo, useState } from 'react'
import { useThreadFolder } from '#renderer/foundation/state/useThreadFolder.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { ArtifactsIcon } from '#renderer/kit/icons/icons.ts'
import { CountTicker } from '#renderer/kit/layout/pieces/CountTicker.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import { ArtifactKindGlyph } from '#renderer/kit/styled/references/ArtifactCard.tsx'
import { restingDetail } from '#renderer/panes/overview/details/WorkPaneSection.tsx'
import { latestPlan } from '#renderer/panes/overview/plan/planArtifact.ts'
import { usePlan } from '#renderer/panes/overview/plan/usePlan.ts'
import { useThreadResourceKey } from '#renderer/shell/stores/threadResources.ts'
import { selectArtifact, useWorkPane } from '#renderer/shell/stores/workPane.ts'
import styles from './artifacts.module.css'
import {
  type ArtifactItem,
  createArtifactsReader,
  resolveSelectedArtifact,
  withAskedArtifact,
} from './model/artifacts.ts'
import { ArtifactPreview } from './preview/ArtifactPreview.tsx'
import { useArtifactComments, useArtifactScope } from './review/comments.ts'

/** Everything that the open conversation has made, with one of it in view. */
export default restingDetail(function ConversationArtifactsPane() {
  useLocale()
  // Ties the section to its `h2` by an id that stays unique if the pane is rendered more than
  // once.
  const heading = useId()
  const folder = useThreadFolder()
  const chosen = useWorkPane(({ selectedArtifactId }) => selectedArtifactId)
  const list = useArtifacts(folder, chosen)
  const shown = useShown(list, folder, chosen)
  // An empty list is still truthy, so the count shows 0, while null shows no count. The preview is
  // keyed by id: another artifact gets a fresh preview, with no state left from the one before.
  return (
    <section
      aria-labelledby={heading}
      data-pane="artifacts"
      data-conversation-artifacts-pane=""
      className={styles.pane}
    >
      <div className={styles.strip}>
        <h2 id={heading}>
          {translate('artifacts.title')}
          {list && <CountTicker value={list.length} />}
        </h2>
        {list && shown && (
          // biome-ignore lint/a11y/useSemanticElements: with each new one a fieldset would scroll back to its beginning
          <div
            role="group"
            aria-label={translate('artifacts.title')}
            data-conversation-artifacts-strip=""
            className={classes.leaves}
          >
            {list.map((artifact) => (
              <Leaf key={artifact.id} artifact={artifact} isShown={artifact === shown} />
            ))}
          </div>
        )}
      </div>
      {shown ? <ArtifactPreview key={shown.id} artifact={shown} /> : <Nothing hasConversation={list !== null} />}
    </section>
  )
})

/** Null without a conversation. */
function useArtifacts(folder: string | null, chosen: string | null): readonly ArtifactItem[] | null {
  const plan = latestPlan(usePlan(useThreadResourceKey({ followSeq: false })?.threadId ?? null))
  // Kept until the folder or the plan changes, so that renders in between go on with the same
  // reader.
  const read = useMemo(() => createArtifactsReader(folder, plan), [folder, plan])
  const made = useConversationPart(({ state }) => read(state))
  const threadId = useConversationPart(({ state }) => state.threadId)
  // Null passes through as null. Without a thread id the list stays as it was read, and `chosen`
  // has no part in it. The memo keeps the array the same while its inputs are.
  return useMemo(
    () => made && (threadId === null ? made : withAskedArtifact(made, chosen, { threadId, folder })),
    [made, chosen, threadId, folder],
  )
}

/** The one that was chosen, else the first. It stays in view, whatever the agent makes meanwhile. */
function useShown(
  list: readonly ArtifactItem[] | null,
  folder: string | null,
  chosen: string | null,
): ArtifactItem | null {
  // The id in view, together with the choice it was shown under. The choice is part of it so that
  // a new one makes the old id void.
  const [seen, see] = useState<{ chosen: string | null; id: string } | null>(null)
  // With nothing chosen and `a` in view, a list that grows from [a] to [b, a] still finds `a`
  // here. Once `chosen` becomes `b`, or `a` leaves the list, this fails and the item is resolved
  // anew. The item is taken from the current list, not from memory, so its data is up to date and
  // the strip can compare it by identity.
  const before = seen?.chosen === chosen && list?.find(({ id }) => id === seen.id)
  const shown = before || (list && resolveSelectedArtifact(list, chosen, folder))
  // Sets state while rendering, which React answers by rendering this component again at once. The
  // check for `before` ends that: the next pass finds the id it has just stored. Without it the
  // component would render without end.
  if (shown && !before) see({ chosen, id: shown.id })
  return shown
}

/**
 * With a conversation it says that nothing has been made, under an icon; without one, just that
 * there is no conversation.
 */
const Nothing = ({ hasConversation }: { hasConversation: boolean }): ReactNode => (
  <div className={styles.nothing} data-conversation-artifacts-empty="">
    {hasConversation && <ArtifactsIcon size={20} />}
    <p>{translate(hasConversation ? 'artifacts.session_empty' : 'work.no_conversation')}</p>
  </div>
)

/**
 * Defined outside the component so that the ref stays the same function. React calls a ref again
 * when the function changes, so an inline one would scroll the strip at every render. On removal
 * React passes null, hence the `?.`. With `nearest`, a leaf already in full view doesn't move.
 */
const showLeaf = (leaf: HTMLElement | null) => leaf?.scrollIntoView({ block: 'nearest', inline: 'nearest' })

/**
 * One button of the strip. It doesn't keep whether it is pressed: the click hands its id to the
 * store, and `isShown` comes back from the pane. The ref is set just on the shown leaf, so it
 * scrolls into view when it becomes the shown one, also if the choice was made elsewhere.
 */
function Leaf({ artifact, isShown }: { artifact: ArtifactItem; isShown: boolean }) {
  const { id, kind, title, detail } = artifact
  // The number of comments on this artifact; the badge is left out at 0.
  const { length } = useArtifactComments(useArtifactScope(artifact))
  return (
    <button
      type="button"
      className={classes.leaf}
      aria-pressed={isShown}
      title={detail ?? title}
      data-ring="inside"
      data-artifact-chip={id}
      ref={isShown ? showLeaf : undefined}
      onClick={() => selectArtifact(id)}
    >
      <ArtifactKindGlyph kind={kind} />
      <span className="cut">{title}</span>
      {length > 0 && (
        <span data-artifact-chip-comments="" className={styles.badge}>
          {formatNumber(length)}
        </span>
      )}
    </button>
  )
}
