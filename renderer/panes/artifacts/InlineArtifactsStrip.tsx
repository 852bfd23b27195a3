/** Under a reply: what its turn has made. */
import { type ReactNode, useState } from 'react'
import { isPaneAvailable, useInterfaceLayout } from '#renderer/foundation/page/host.ts'
import { useOpenPane } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { type ArtifactKind, ArtifactKindGlyph } from '#renderer/kit/styled/references/ArtifactCard.tsx'
import { openArtifactsPanel } from '#renderer/shell/stores/workPane.ts'
import type { StripArtifact } from '#renderer/transcript/slots.ts'
import styles from './inline.module.css'
import { fileArtifactId } from './model/artifacts.ts'

/**
 * How many artifacts are listed before the rest hides behind one button.
 */
const most = 3

/**
 * Lists the first few items as buttons, each of which opens its file in the artifacts pane, and
 * adds a last button that reveals the rest. With five items there are three and a `+2`; with three
 * or fewer that button is missing.
 */
export function InlineArtifactsStrip({ items }: { items: readonly StripArtifact[] }): ReactNode {
  const openPane = useOpenPane()
  const layout = useInterfaceLayout()
  const threadId = useConversationPart(({ state }) => state.threadId)
  // Goes one way: nothing here folds the list again, so it stays whole until the component is
  // mounted anew.
  const [isWhole, setWhole] = useState(false)
  // The thread id is needed to build the artifact's id, and the pane to have somewhere to open it.
  // This return has to stay below the hooks, which React needs in the same order at every render.
  if (!threadId || !isPaneAvailable('artifacts', layout)) return null
  const shown = isWhole ? items : items.slice(0, most)
  // Formatted for the locale once and used twice, in the visible `+` text and in the spoken label.
  // When all items are shown it goes unused.
  const n = formatNumber(items.length - shown.length)
  // The path identifies an item throughout: it is the key, the tooltip and the source of the id
  // that is opened. Two items with the same path would clash as keys.
  return (
    <fieldset className={styles.made} aria-label={translate('artifacts.title')} data-inline-artifacts="">
      {shown.map(({ path, name, dir, kind }) => (
        <button
          key={path}
          type="button"
          title={path}
          aria-label={translate('artifacts.open_named', { name })}
          data-inline-artifact={path}
          data-artifact-kind={kind}
          onClick={() => openArtifactsPanel(openPane, fileArtifactId(threadId, path))}
        >
          <ArtifactKindGlyph kind={kind as ArtifactKind} />
          <span className="cut">{name}</span>
          {dir && <small className="cut">{dir}</small>}
        </button>
      ))}
      {shown.length < items.length && (
        <button
          type="button"
          aria-label={translate('ui.list.show_more', { n })}
          data-inline-artifact-more=""
          onClick={() => setWhole(true)}
        >
          {`+${n}`}
        </button>
      )}
    </fieldset>
  )
}
