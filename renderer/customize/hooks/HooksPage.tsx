/** Commands that run by themselves: what there is, and what the folder's own file says. */
import { type ReactNode, useEffect, useRef, useState } from 'react'
import type { EngineHooks } from '#core/engine/hooks.ts'
import { CustomizePageHeader } from '#renderer/customize/place/CustomizePageHeader.tsx'
import { PageSkeleton } from '#renderer/customize/place/PageSkeleton.tsx'
import { setConfigValue } from '#renderer/foundation/engine/config.ts'
import { toastConfigResult } from '#renderer/foundation/engine/configToasts.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { SegmentedControl } from '#renderer/kit/button/SegmentedControl.tsx'
import { Switch } from '#renderer/kit/choice/Switch.tsx'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { RefreshIcon } from '#renderer/kit/icons/icons.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { focusedElement, giveFocus } from '#renderer/shell/stores/elements.ts'
import { DeleteHookDialog, HookDialog } from './HookDialogs.tsx'
import { HooksTable } from './HooksTable.tsx'
import styles from './hooks.module.css'
import type { HookEntry } from './hooksFile.ts'
import { groupHooks, HOOK_GROUPS, type HookGroup, siftHooks } from './rows.ts'
import { type HooksFileModel, useHooks } from './useHooks.ts'

/** A dialog keeps the file that it was opened from. */
type Open =
  | { kind: 'write'; file: HooksFileModel; entry: HookEntry | null }
  | { kind: 'delete'; file: HooksFileModel; entry: HookEntry }

/**
 * Holds which dialog is open and passes the hooks on to the list. Hooks and file come separately:
 * hooks may be there while the file is null, and then the list still shows but nothing can be
 * written.
 */
export function HooksPage(): ReactNode {
  useLocale()
  const toasts = useToastManager()
  const { api, folder, isLoading, hooks, file, reload } = useHooks()
  const [open, setOpen] = useState<Open | null>(null)
  const [isRefreshing, setRefreshing] = useState(false)
  const addButton = useRef<HTMLButtonElement>(null)

  // Only the refresh button waits on this flag. The reloads after a save or from the list run
  // without it.
  async function refresh() {
    setRefreshing(true)
    await reload()
    setRefreshing(false)
  }

  // Asks the host to show the settings file first, and falls back to opening the folder in the
  // file manager. A call that fails counts as not shown, and the toast comes only when neither way
  // worked, which includes having no folder or no openIn.
  async function openFile() {
    const isShown = await api.showSettingsFile().catch(() => false)
    if (isShown === true) return
    const outcome = folder === null ? null : await api.openIn?.open('file_manager', folder).catch(() => null)
    if (!outcome?.ok) toasts.add({ title: translate('hooks.open_config_unavailable') })
  }

  // The button needs only hooks, so it can be pressed while there is no file. The toast then tells
  // the two cases apart: no folder is chosen, or there is one whose file couldn't be had.
  function add() {
    if (file) setOpen({ kind: 'write', file, entry: null })
    else toasts.add({ title: translate(folder === null ? 'hooks.needs_workspace' : 'hooks.file_unreadable') })
  }

  // A hook that was deleted takes the focus along once the file is read again.
  const hasSaved = useRef(false)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another file, other rows
  useEffect(() => {
    // Focus moves only when a save came before and nothing else holds it, so a person who has
    // already gone on to another field isn't pulled away.
    if (hasSaved.current && !focusedElement()) giveFocus(addButton.current)
    // Cleared on each new file, or a later refresh would move the focus as though something had
    // just been saved.
    hasSaved.current = false
  }, [file])

  // The mark must be set before the reload, since the effect looks at it when the new file
  // arrives. As a ref it causes no rendering of its own.
  function saved() {
    hasSaved.current = true
    void reload()
  }

  // What both dialogs share. The file isn't among it: it comes from the open state, so a reload
  // behind an open dialog doesn't exchange the file under it.
  const dialog = { api, onClose: () => setOpen(null), onSaved: saved }
  return (
    <div className={styles.page} data-hooks-page="">
      <CustomizePageHeader
        title={translate('customize.hooks')}
        subtitle={translate('customize.hooks.subtitle')}
        action={
          <>
            <IconButton
              label={translate('plugins.refresh')}
              icon={<RefreshIcon />}
              disabled={isRefreshing}
              focusableWhenDisabled
              onClick={() => void refresh()}
            />
            <Button variant="ghost" onClick={() => void openFile()}>
              {translate('hooks.open_config')}
            </Button>
            <Button ref={addButton} variant="primary" disabled={!hooks} onClick={add}>
              {translate('hooks.add')}
            </Button>
          </>
        }
      />
      {hooks ? (
        <Hooks
          hooks={hooks}
          file={file}
          onReload={reload}
          onEdit={(entry) => setOpen({ kind: 'write', file: file!, entry })}
          onDelete={(entry) => setOpen({ kind: 'delete', file: file!, entry })}
        />
      ) : isLoading ? (
        <PageSkeleton />
      ) : (
        <Notice tone="error" action={{ label: translate('action.try_again'), onPress: () => void reload() }}>
          {translate('hooks.blocked')}
        </Notice>
      )}
      {open?.kind === 'write' && <HookDialog {...dialog} {...open} />}
      {open?.kind === 'delete' && <DeleteHookDialog {...dialog} {...open} />}
    </div>
  )
}

/**
 * A null file gives no entries to match the hooks with. Editing and deleting rely on this: the
 * page takes its file as present whenever a row hands back an entry.
 */
interface HooksProps {
  hooks: EngineHooks
  file: HooksFileModel | null
  onReload(): Promise<void>
  onEdit(entry: HookEntry): void
  onDelete(entry: HookEntry): void
}

/**
 * Sifts by text and by group, both held here, so they start empty again when the page is left.
 */
function Hooks({ hooks, file, onReload, onEdit, onDelete }: HooksProps) {
  const [search, setSearch] = useState('')
  const [only, setOnly] = useState<HookGroup | 'all'>('all')
  const groups = groupHooks(hooks, file?.entries ?? [])
  // Counted before sifting, to tell "there are none" from "none match". With three hooks and a
  // search that fits none of them, this is true while found is empty, and the button that clears
  // the search appears.
  const hasSome = HOOK_GROUPS.some((group) => groups[group].length > 0)
  const found = siftHooks(groups, search, only)

  // Either of the two can hide all rows, so both go back to their start.
  function showAll() {
    setSearch('')
    setOnly('all')
  }

  return (
    <>
      <div className={styles.sift}>
        <SearchField
          label={translate('hooks.search')}
          placeholder={translate('hooks.search')}
          value={search}
          onValueChange={setSearch}
        />
        <SegmentedControl
          aria-label={translate('customize.hooks')}
          value={only}
          onValueChange={(next) => setOnly(next)}
          options={(['all', ...HOOK_GROUPS] as const).map((value) => ({
            value,
            label: translate(value === 'all' ? 'hooks.filter.all' : `hooks.group.${value}`),
          }))}
        />
      </div>
      <RunHooks enabled={hooks.enabled} onReload={onReload} />
      {!hooks.enabled && hasSome && <Notice announce={false}>{translate('hooks.off')}</Notice>}
      {!hasSome && <p className={styles.none}>{translate('hooks.empty')}</p>}
      {hasSome && found.length === 0 && (
        <div role="status" className={styles.none}>
          {translate('hooks.empty_filter')}
          <Button variant="ghost" onClick={showAll}>
            {translate('ui.search.clear')}
          </Button>
        </div>
      )}
      {found.length > 0 && <HooksTable groups={found} onEdit={onEdit} onDelete={onDelete} />}
      {hooks.problems.length > 0 && (
        <section className={styles.problems}>
          <h2>{translate('hooks.problems')}</h2>
          {hooks.problems.map((problem) => (
            <p key={problem}>{problem}</p>
          ))}
        </section>
      )}
      <p className={styles.remark}>{translate('hooks.how')}</p>
    </>
  )
}

/**
 * The switch shows the choice at once and is read-only until the Engine has been asked again. The
 * choice may be false, hence "??" and not "||": turning off while enabled is still true must show
 * off.
 */
function RunHooks({ enabled, onReload }: { enabled: boolean; onReload(): Promise<void> }) {
  const api = useHost(({ api }) => api)
  const toasts = useToastManager()
  /** What the person has chosen, until the Engine says it too. */
  const [wanted, setWanted] = useState<boolean | null>(null)
  const label = translate('hooks.enabled_label')

  // The order matters: the choice is dropped only after the reload, or the switch would jump back
  // to the old value for a moment. If the setting wasn't taken, the switch then returns to what
  // the Engine says.
  async function turn(on: boolean) {
    setWanted(on)
    // The value goes out as text, "true" or "false".
    const result = await setConfigValue(api, 'hooks.enabled', `${on}`)
    toastConfigResult(toasts, result, () => void onReload())
    await onReload()
    setWanted(null)
  }
  return (
    <div className={`card ${styles.opening}`}>
      <div>
        <b>{label}</b>
        <small>{translate('hooks.enabled_hint')}</small>
      </div>
      <Switch
        aria-label={label}
        checked={wanted ?? enabled}
        readOnly={wanted !== null}
        onCheckedChange={(on) => void turn(on)}
      />
    </div>
  )
}
