import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { elementLocale } from '#renderer/kit/overlay/locale.ts'

export interface ValueLabelsOptions {
  /** How many labels are named. Without it they are simply joined. */
  maxLabels?: number
  /** Names those that are left out by their count. */
  getMoreLabel?(count: number): string
}

const formats = new Map<string | undefined, Intl.ListFormat>()

function listFormat(locale: string | undefined): Intl.ListFormat {
  let format = formats.get(locale)
  if (!format) formats.set(locale, (format = new Intl.ListFormat(locale, { type: 'conjunction' })))
  return format
}

/** The chosen labels as one text: "Apple, Pear, and 2 more". */
export function formatValueLabels(
  labels: readonly string[],
  {
    maxLabels,
    getMoreLabel = (count) => translate('ui.list.more', { n: formatNumber(count) }),
  }: ValueLabelsOptions = {},
): string {
  if (maxLabels === undefined) return labels.join(', ')
  const named = labels.slice(0, maxLabels)
  if (labels.length > maxLabels) named.push(getMoreLabel(labels.length - maxLabels))
  return listFormat(elementLocale()).format(named)
}
