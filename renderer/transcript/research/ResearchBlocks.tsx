/** What a model has read for its answer, and why it gave none. */
import type { ReactNode } from 'react'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { LinkMenu } from '#renderer/content/links/LinkMenu.tsx'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import type { WebFile, WebPage, WebResearch, WebSource } from '#renderer/foundation/thread/types.ts'
import { hasWebResearch } from '#renderer/foundation/thread/webResearch.ts'
import { FileTextIcon, GlobeIcon, LinkIcon, SearchIcon } from '#renderer/kit/icons/icons.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import styles from './research.module.css'
import { fileSizeText, refusalText, urlHostLabel } from './texts.ts'

/**
 * Used by the chat as one block per answer.
 */
export interface ResearchBlocksProps {
  blocks: WebResearch
  /** Without what was read there. */
  compact?: boolean
}

/**
 * Draws what is there in a fixed order: refusal, files, queries, pages read, sources. Titles,
 * excerpts, snippets, file names and queries pass through `redactCredentials` first, since they
 * are outside text that may carry a key; a new field of that kind needs the same.
 */
export function ResearchBlocks({ blocks, compact = false }: ResearchBlocksProps): ReactNode {
  // Stands before the early return because React needs the same hooks in each render.
  useLocale()
  if (!hasWebResearch(blocks)) return null
  // An empty list leaves out its whole section, heading included. File keys fall back to the name
  // when there is no id, while pages and sources are keyed by their URL.
  const { refusal, files, queries, pages, sources } = blocks
  return (
    <div className={styles.research} data-chatbot-blocks="">
      {refusal && (
        <div role="status" data-safety-refusal="">
          <Notice tone="warning" announce={false}>
            {refusalText(refusal)}
          </Notice>
        </div>
      )}
      {files.length > 0 && (
        <ul className={styles.files} aria-label={translate('chatbot.files')} data-chatbot-files="">
          {files.map((file) => (
            <li key={file.fileId ?? file.filename}>
              <FileChip {...file} />
            </li>
          ))}
        </ul>
      )}
      {queries.length > 0 && (
        <p className={styles.step} data-chatbot-queries="">
          <SearchIcon />
          <span className="cut">
            {redactCredentials(translate('chatbot.search_queries', { queries: queries.join(' · ') }))}
          </span>
        </p>
      )}
      {pages.map((page) => (
        <PageRead key={page.url} page={page} compact={compact} />
      ))}
      {sources.length > 0 && (
        <section className={styles.sources} data-chatbot-sources="">
          <h4>{translate('chatbot.sources')}</h4>
          <ol>
            {sources.map((source) => (
              <Source key={source.url} source={source} compact={compact} />
            ))}
          </ol>
        </section>
      )}
    </div>
  )
}

/**
 * Shows the name, or the id where there is no name. The size is left out when `fileSizeText` gives
 * nothing.
 */
function FileChip({ filename, fileId, bytes }: WebFile) {
  const size = fileSizeText(bytes)
  return (
    <Chip tone="muted" icon={<FileTextIcon size={14} />}>
      <span className="cut">{redactCredentials(filename ?? fileId ?? '')}</span>
      {size && <small>{size}</small>}
    </Chip>
  )
}

/** `label` says where it leads, unless the title does already. */
function Place({ url, title, label }: { url: string; title: string | null; label: string }) {
  // Without a title the link itself reads as the label, and the label isn't repeated behind it.
  // With the title "Tide tables" and the label "tides.test" both are shown; if the two are equal,
  // one is.
  const name = title ? redactCredentials(title) : label
  return (
    <>
      <LinkMenu href={url} className="cut">
        {name}
      </LinkMenu>
      {name !== label && <span className={styles.end}>{label}</span>}
    </>
  )
}

/**
 * One page the model opened. `compact` drops the excerpt and keeps the link.
 */
const PageRead = ({ page: { url, title, excerpt }, compact }: { page: WebPage; compact: boolean }) => (
  <div data-chatbot-pages="">
    <p className={styles.step}>
      <GlobeIcon />
      <span>{translate('chatbot.read_url')}</span>
      <Place url={url} title={title} label={urlHostLabel(url)} />
    </p>
    {excerpt && !compact && <p className={styles.under}>{redactCredentials(excerpt)}</p>}
  </div>
)

/**
 * One entry in the list of sources. Its label is the site's name if there is one, otherwise it is
 * made from the URL. The name is redacted before `Place` compares it with the redacted title, so
 * equal names still match and show once.
 */
const Source = ({ source, compact }: { source: WebSource; compact: boolean }) => {
  const { url, title, snippet, siteName } = source
  return (
    <li>
      <LinkIcon size={14} />
      <Place url={url} title={title} label={siteName ? redactCredentials(siteName) : urlHostLabel(url)} />
      {snippet && !compact && <small>{redactCredentials(snippet)}</small>}
    </li>
  )
}
