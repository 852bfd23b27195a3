/** Which offers one wants to see: of whom, for what, and in which order. */
import type { ReactNode } from 'react'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { ChevronDownIcon } from '#renderer/kit/icons/icons.ts'
import { formatCount } from '#renderer/kit/layout/pieces/CountTicker.tsx'
import { Menu, MenuCheckboxItem, MenuSection } from '#renderer/kit/menu/Menu.tsx'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import styles from './browse.module.css'
import { BROWSE_SORTS, type BrowseSort, type BrowseTab, type CandidateCategory, type Sifting } from './sift.ts'

/**
 * Of 11 categories, eight get a button of their own and three go into the menu.
 */
const MOST_CATEGORIES = 8
/**
 * For the numbers on the buttons; the menu writes its own out with `formatNumber`.
 */
const MOST_COUNTED = 999

/**
 * Nothing is kept here. A press goes out through `onChange` and shows once the caller hands down a
 * new `sifting`.
 */
interface BrowseFiltersProps {
  sifting: Sifting
  /** Those that show anything, with how much. */
  tabs: readonly { id: BrowseTab; count: number }[]
  /**
   * The order counts: the first ones get the buttons. With fewer than two the whole group is left
   * out.
   */
  categories: readonly CandidateCategory[]
  /**
   * Gets only the fields that change, for the caller to merge. Another tab also sets the category
   * to null, since the new tab may not have the old one.
   */
  onChange(change: Partial<Sifting>): void
}

interface ChoiceProps {
  label: string
  count: number
  chosen: boolean
  onChoose(): void
}

/**
 * Pressing the chosen one chooses it again and doesn't undo it; the way back from a category is
 * the button for all of them.
 */
const Choice = ({ label, count, chosen, onChoose }: ChoiceProps) => (
  <button type="button" aria-pressed={chosen} onClick={onChoose}>
    {label}
    <small>{formatCount(count, MOST_COUNTED)}</small>
  </button>
)

export function BrowseFilters({ sifting, tabs, categories, onChange }: BrowseFiltersProps): ReactNode {
  const { tab, category, sort } = sifting
  // The number beside all categories is that of the open tab, not a sum over the categories. If
  // the tab holds 12, it says 12; a tab that isn't in `tabs` gives 0.
  const all = tabs.find(({ id }) => id === tab)?.count ?? 0
  return (
    <div className={styles.filters}>
      {tabs.length > 1 && (
        // biome-ignore lint/a11y/useSemanticElements: a fieldset is for what is sent
        <div role="group" aria-label={translate('plugins.search')}>
          {tabs.map(({ id, count }) => (
            <Choice
              key={id}
              label={translate(`plugins.browse.tab.${id}`)}
              count={count}
              chosen={id === tab}
              onChoose={() => onChange({ tab: id, category: null })}
            />
          ))}
        </div>
      )}
      <Select
        className={styles.sort}
        label={translate('plugins.browse.sort')}
        value={sort}
        options={BROWSE_SORTS.map((value) => ({ value, label: translate(`plugins.browse.sort.${value}`) }))}
        onValueChange={(next) => onChange({ sort: next as BrowseSort })}
      />
      {categories.length > 1 && (
        // biome-ignore lint/a11y/useSemanticElements: a fieldset is for what is sent
        <div role="group" aria-label={translate('plugins.browse.categories_label')}>
          <Choice
            label={translate('plugins.browse.all_categories')}
            count={all}
            chosen={category === null}
            onChoose={() => onChange({ category: null })}
          />
          {categories.slice(0, MOST_CATEGORIES).map(({ id, label, count }) => (
            <Choice
              key={id}
              label={label}
              count={count}
              chosen={id === category}
              onChoose={() => onChange({ category: id })}
            />
          ))}
          <MoreCategories
            categories={categories.slice(MOST_CATEGORIES)}
            chosen={category}
            onChoose={(id) => onChange({ category: id })}
          />
        </div>
      )}
    </div>
  )
}

interface MoreCategoriesProps {
  categories: readonly CandidateCategory[]
  chosen: string | null
  onChoose(id: string): void
}

/**
 * The trigger counts the categories inside, not their offers. It looks pressed when the chosen one
 * is among them, as the check mark can't be seen while the menu is closed.
 */
function MoreCategories({ categories, chosen, onChoose }: MoreCategoriesProps) {
  // `slice` past the end gives an empty list, so with eight categories or fewer there is no
  // trigger either.
  if (categories.length === 0) return null
  // `onCheckedChange` ignores the new value: a click on the checked item chooses it once more and
  // doesn't clear it.
  return (
    <Menu
      align="end"
      trigger={
        <button type="button" aria-pressed={categories.some(({ id }) => id === chosen)}>
          {translate('plugins.more')}
          <small>{formatCount(categories.length)}</small>
          <ChevronDownIcon size={12} />
        </button>
      }
    >
      <MenuSection label={translate('plugins.browse.more_categories')}>
        {categories.map(({ id, label, count }) => (
          <MenuCheckboxItem
            key={id}
            label={label}
            shortcut={formatNumber(count)}
            checked={id === chosen}
            closeOnClick
            onCheckedChange={() => onChoose(id)}
          />
        ))}
      </MenuSection>
    </Menu>
  )
}
