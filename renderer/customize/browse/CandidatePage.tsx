/** One offer, looked at closely, in place of the list. */
import { type ReactNode, useEffect, useRef, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { PluginDetail } from '#core/engine/plugins.ts'
import { readPluginDetail } from '#renderer/apps/plugins/requests.ts'
import { candidateBmhPreview } from '#renderer/apps/records/bmh.ts'
import { BmhPreviewView } from '#renderer/customize/plugins/review/BmhPreviewView.tsx'
import { PluginAdditionsList } from '#renderer/customize/plugins/review/PluginAdditionsList.tsx'
import { AdditionsTable } from '#renderer/customize/shared/AdditionsTable.tsx'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ArrowLeftIcon, ExternalLinkIcon } from '#renderer/kit/icons/icons.ts'
import { candidateAdditions, platformLabels } from './additions.ts'
import styles from './candidatePage.module.css'
import { CandidateAction, CandidateMark, candidateName, makerLine, type Shelf } from './CandidateParts.tsx'
import type { MarketplaceCandidate } from './candidates.ts'
import { categoryName } from './categories.ts'
import { reasonAgainst } from './installed.ts'

interface CandidatePageProps {
  api: HostApi
  entry: MarketplaceCandidate
  shelf: Shelf
  /**
   * Leads back to the list; MarketplaceBrowse also notes the offer's key then, so that the focus
   * can return to its row.
   */
  onBack(): void
}

/** Only what a browser opens as a page. */
export function homepageUrl(text: string | null | undefined): string | null {
  // URL.parse gives null instead of throwing when the text is no absolute URL, so a relative or
  // malformed homepage simply has no button.
  const url = URL.parse(text?.trim() ?? '')
  // The protocol includes its colon and the pattern is anchored at both ends: "https:" passes,
  // while "javascript:" or "file:" ends as null. The text comes from a catalog and the result goes
  // to api.openExternal, so other schemes have to stop here.
  return url && /^https?:$/.test(url.protocol) ? url.href : null
}

/** Of the plugin that is there already; null until it was read. `entry`: whenever the catalogs are read anew, so is this. */
function useInstalledDetail(api: HostApi, entry: MarketplaceCandidate): PluginDetail | null {
  // Null stands both for "nothing is installed" and for "not read yet". The page treats the two
  // alike and shows what the catalog says.
  const [detail, setDetail] = useState<PluginDetail | null>(null)
  useEffect(() => {
    const name = entry.candidate.existing_plugin?.name
    // Clears what was read for a plugin that has since gone. The setter returns undefined, so
    // React gets no cleanup from this path.
    if (!name) return setDetail(null)
    // Each run of the effect has its own flag. An answer that comes after the entry has changed or
    // the page has closed is dropped, so a slow earlier read can't overwrite a later one.
    let isOver = false
    void readPluginDetail(api, name).then((read) => isOver || setDetail(read))
    return () => {
      isOver = true
    }
  }, [api, entry])
  return detail
}

/**
 * MarketplaceBrowse gives this page the offer's key as its React key, so another offer gets a new
 * page with fresh state, while a reload of the catalogs keeps the page and only hands it a new
 * entry.
 */
export function CandidatePage({ api, entry, shelf, onBack }: CandidatePageProps): ReactNode {
  const { description, homepage, version, author, platforms, categories } = entry.candidate
  const detail = useInstalledDetail(api, entry)
  const heading = useRef<HTMLHeadingElement>(null)
  // The row button that had the focus is gone once the page replaces the list, so the focus moves
  // to the heading. The empty dependency list makes this happen on mount alone; a later reload
  // doesn't pull the focus away from where the person is.
  useEffect(() => heading.current?.focus(), [])

  // What the installed plugin says about itself wins, but only if it lists a platform at all. With
  // no detail, or an empty list in it, the catalog's platforms are used.
  const systems = platformLabels(detail?.platforms.length ? detail.platforms : platforms)
  // Pairs of label and value. A pair without a value is left out below, for example the categories
  // of an offer that has none, whose join gives an empty text. Platforms have a wording of their
  // own for "unspecified" and so don't drop out that way.
  const facts = [
    [translate('plugins.browse.source_label'), entry.marketLabel],
    [translate('plugins.browse.version_label'), version],
    [translate('plugins.browse.author_label'), author],
    [
      translate('plugins.browse.platforms_label'),
      systems.join(' · ') || translate('plugins.browse.platforms_unspecified'),
    ],
    [translate('plugins.browse.categories_label'), categories.map(categoryName).join(' · ')],
  ]
  // The catalog's own account, shown as long as there is no detail of an installed plugin to take
  // its place.
  const additions = candidateAdditions(entry.candidate)
  const reason = reasonAgainst(entry)
  const bmh = candidateBmhPreview(entry.candidate)
  const url = homepageUrl(homepage)
  return (
    <div className={styles.page} data-candidate-page={entry.key}>
      <Button variant="ghost" icon={<ArrowLeftIcon />} onClick={onBack}>
        {translate('plugins.browse.back')}
      </Button>
      <header>
        <CandidateMark entry={entry} shelf={shelf} size={48} />
        <div>
          <h2 ref={heading} tabIndex={-1}>
            {candidateName(entry)}
          </h2>
          <p>{makerLine(entry)}</p>
        </div>
        <CandidateAction entry={entry} shelf={shelf} />
      </header>
      {description && <p className={styles.description}>{description}</p>}
      {reason && <p role="status">{reason}</p>}
      <dl>
        {facts.map(
          ([label, value]) =>
            value && (
              <div key={label}>
                <dt>{label}</dt>
                <dd>{value}</dd>
              </div>
            ),
        )}
      </dl>
      {(detail || additions.length > 0) && (
        <section>
          <h3>{translate('plugins.browse.adds_title')}</h3>
          {detail ? (
            <PluginAdditionsList detail={detail} />
          ) : (
            <AdditionsTable label={translate('plugins.browse.adds_title')} rows={additions} />
          )}
        </section>
      )}
      {bmh && <BmhPreviewView preview={bmh} />}
      {url && (
        <Button variant="ghost" data-size="compact" onClick={() => void api.openExternal(url).catch(() => {})}>
          {translate('plugins.browse.homepage')}
          <ExternalLinkIcon size={14} />
        </Button>
      )}
    </div>
  )
}
