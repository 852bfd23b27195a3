/** A text that the agent has made for the person. */
import { type ReactNode, useState } from 'react'
import { useFileLinkOpener } from '#renderer/content/links/useOpeners.ts'
import { MarkdownView } from '#renderer/content/markdown/MarkdownView.tsx'
import { copyText } from '#renderer/foundation/page/copyText.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive, useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { FileTextIcon } from '#renderer/kit/icons/icons.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { saveWorkspaceFileCopy } from '#renderer/shell/files/saving.ts'
import type { MarkdownCard } from '#renderer/transcript/cardRecords/cards.ts'
import { CardFrame } from './CardFrame.tsx'
import styles from './cards.module.css'

/**
 * What can be done depends on the record: opening needs a path and an opener, saving needs a path
 * and a host that has this computer, and copying needs a text that isn't cut. Switching to the
 * source is possible in each case.
 */
export function DocumentCard({ card }: { card: MarkdownCard }): ReactNode {
  useLocale()
  const api = useHost(({ api }) => api)
  const readThread = useApp(({ readThread }) => readThread)
  const toasts = useToastManager()
  const { openFile } = useFileLinkOpener()
  // Changes only how the text is drawn, as formatted Markdown or as its source in a `pre`.
  const [isRaw, setRaw] = useState(false)
  const { kind, title, path, markdown, wordCount, cut } = card
  // A missing path is filtered out before the join, so that no separator is left dangling after
  // the word count.
  const facts = [translate('vuzez_card.artifact', { words: formatNumber(wordCount) }), path].filter(Boolean)

  // Takes the Markdown source even while the formatted view is shown, and the toast follows what
  // `copyText` answers.
  function copy() {
    toasts.add({ title: translateLive(copyText(markdown) ? 'action.copied' : 'actions.not_done') })
  }
  async function save() {
    // What is saved is the file at the path, not the text in this card, so a card without a path
    // has nothing to save.
    const notice = path ? await saveWorkspaceFileCopy(api, path, readThread) : null
    // Without a notice nothing is said.
    if (notice) toasts.add(notice)
  }
  // The title is added as a heading only if the text doesn't open with one of its own, of level
  // one to three. `# The plan` is left alone; a text that begins with `#### Notes` or a plain
  // sentence gets the title above it.
  return (
    <CardFrame
      {...{ kind }}
      name={title}
      source={
        <>
          <FileTextIcon size={16} />
          {facts.join(' · ')}
        </>
      }
    >
      {!/^#{1,3} /.test(markdown) && <h4>{title}</h4>}
      <div className={styles.text}>
        {isRaw ? <pre data-artifact-source="">{markdown}</pre> : <MarkdownView text={markdown} size="prose" />}
      </div>
      <div className={styles.actions}>
        {path && openFile && (
          <Button onClick={() => openFile(path)} data-artifact-open="">
            {translate('vuzez_card.open_editor')}
          </Button>
        )}
        {path && HOST_CAN.thisComputer && (
          <Button variant="ghost" onClick={() => void save()} data-artifact-download="">
            {translate('vuzez_card.download_md')}
          </Button>
        )}
        {/* Half of a text must not pass for all of it. */}
        {!cut && (
          <Button variant="ghost" onClick={copy} data-artifact-copy="">
            {translate('action.copy')}
          </Button>
        )}
        <Button variant="ghost" aria-pressed={isRaw} onClick={() => setRaw(!isRaw)} data-artifact-raw="">
          {translate('vuzez_card.raw_source')}
        </Button>
      </div>
    </CardFrame>
  )
}
