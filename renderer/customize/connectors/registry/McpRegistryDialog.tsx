/** The public registry of tool servers: to look through, to copy from, and to add a connector that begins turned off. */
import { type FormEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { RegistryConfig, RegistryEntry } from '#core/records/mcpRegistry.ts'
import { addMcpServer, listMcpServers } from '#renderer/apps/connectors/requests.ts'
import { PortableImportPanel } from '#renderer/customize/connectors/portable/PortableImportPanel.tsx'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import { copyText } from '#renderer/foundation/page/copyText.ts'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { SheetDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { TextArea } from '#renderer/kit/field/TextArea.tsx'
import { ArrowLeftIcon, CheckIcon } from '#renderer/kit/icons/icons.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { recordAddress, registryPortableJson } from './entries.ts'
import styles from './registry.module.css'
import { useRegistry } from './useRegistry.ts'

/**
 * Longer input is cut in the field, not refused, so no search sent from this dialog has more than
 * 100 characters.
 */
const longestSearch = 100

interface McpRegistryDialogProps {
  api: HostApi
  /**
   * The searches are made for this account; a different one makes useRegistry start again with an
   * empty search.
   */
  accountId: string
  /** The registry's own website. */
  registry: string | undefined
  onClose(): void
  /**
   * With it, entries can be installed from the list and imported from their own view. Without it,
   * only copying is offered.
   */
  onImported?: (() => void) | undefined
}

/**
 * One dialog with two views: the list while open is null, otherwise the single entry that it
 * holds. Search and install state live here, above both views, so going into an entry and back
 * keeps the words, the pages loaded so far and the marks of what was added.
 */
export function McpRegistryDialog(props: McpRegistryDialogProps): ReactNode {
  useLocale()
  const { api, accountId, registry, onClose, onImported } = props
  const search = useRegistry(api, accountId)
  const [words, setWords] = useState('')
  const [open, setOpen] = useState<RegistryEntry | null>(null)
  // setOpen is handed over so that an install that finds its server already there can switch to
  // that entry's view. The failure flag is shared: Entry sets it too, when the website can't be
  // opened.
  const { install, installing, installed, failed, setFailed } = useInstall(api, setOpen, onImported)
  const field = useRef<HTMLInputElement>(null)
  const back = useRef<HTMLButtonElement>(null)
  // The list button that was pressed disappears with the list, so focus would be lost without
  // moving it to the back button.
  useEffect(() => {
    if (open) back.current?.focus()
  }, [open])

  // Clears the failure as well, because it belonged to the entry being left. The search field
  // exists again only after the list has been rendered, hence the wait for a frame before focusing
  // it.
  function close() {
    setOpen(null)
    setFailed(false)
    requestAnimationFrame(() => field.current?.focus())
  }

  function find(event: FormEvent) {
    // Without this the browser would submit the form itself and load a page.
    event.preventDefault()
    void search.find(words)
  }

  return (
    <SheetDialog
      open
      onOpenChange={(isOpen) => isOpen || onClose()}
      initialFocus={field}
      lead={open && <IconButton ref={back} label={translate('nav.back')} icon={<ArrowLeftIcon />} onClick={close} />}
      title={open ? open.title : translate('registry.title')}
      description={open ? open.name : translate('registry.intro')}
      closeLabel={translate('action.close')}
    >
      <div className={styles.registry}>
        {open ? (
          <Entry {...{ api, registry, onImported }} entry={open} onFailed={() => setFailed(true)} />
        ) : (
          <>
            <form onSubmit={find}>
              <SearchField
                ref={field}
                label={translate('registry.search')}
                placeholder={translate('registry.search')}
                value={words}
                onValueChange={(next) => setWords(next.slice(0, longestSearch))}
              />
              <Button type="submit" loading={search.loading}>
                {translate('connect.search')}
              </Button>
            </form>
            <Entries
              {...{ search, installing, installed }}
              onOpen={setOpen}
              onInstall={onImported && ((entry) => void install(entry))}
            />
          </>
        )}
        {(failed || search.failed) && <Notice tone="error">{translate('integrate.uncertain')}</Notice>}
      </div>
    </SheetDialog>
  )
}

/** One at a time. What is there already is shown in place of being added twice. */
function useInstall(api: HostApi, show: (entry: RegistryEntry) => void, onImported: (() => void) | undefined) {
  // The name of the entry being added, or null. It also works as the lock that keeps a second
  // install from starting.
  const [installing, setInstalling] = useState<string | null>(null)
  // Registry names added since this dialog was mounted. It isn't read from the Engine, so a server
  // added earlier still offers the install button and then ends as 'there'.
  const [installed, setInstalled] = useState<readonly string[]>([])
  const [failed, setFailed] = useState(false)
  const isHere = useIsHere()

  // Lists the servers first, both to see whether the name is taken and to get the revision that
  // the addition must carry. The comparison uses the converted name: org/maps is looked for as
  // org-maps.
  async function add(name: string, config: RegistryConfig): Promise<'added' | 'there' | 'failed'> {
    const { name: server, preset } = registryPortableJson(name, config)
    const list = await listMcpServers(api)
    if (!list) return 'failed'
    if (list.servers.some((one) => one.name === server)) return 'there'
    // An address is rebuilt field by field, because the registry's type becomes transport here,
    // and only for sse; http leaves it out. Tools known from the catalog go in as enabled_tools. A
    // command is passed on as it is.
    const place =
      'url' in config
        ? {
            url: config.url,
            ...(config.type === 'sse' && { transport: 'sse' }),
            ...(preset?.enabledTools?.length && { enabled_tools: [...preset.enabledTools] }),
          }
        : config
    // The name and enabled come after the spread so that nothing in place can override them; a new
    // connector has to begin turned off.
    const answer = await addMcpServer(api, list.revision, { ...place, name: server, enabled: false })
    // A conflict, for instance after the list has changed since it was read, leads to the entry
    // being shown and not to an error.
    if (answer?.status === 409) return 'there'
    return answer && isDone(answer) ? 'added' : 'failed'
  }

  // Takes the first setup only; an entry with several shows the others in its own view. It does
  // nothing when there is no setup or while another install is running.
  async function install(entry: RegistryEntry) {
    const [config] = entry.configs
    if (!config || installing !== null) return
    setInstalling(entry.name)
    setFailed(false)
    const end = await add(entry.name, config)
    // Told before the check below, so the caller learns of a new connector even if the dialog was
    // closed in the meantime. Only this component's own state is skipped then.
    if (end === 'added') onImported?.()
    if (!isHere()) return
    setInstalling(null)
    if (end === 'added') setInstalled((all) => [...all, entry.name])
    else if (end === 'there') show(entry)
    else setFailed(true)
  }

  return { install, installing, installed, failed, setFailed }
}

interface EntriesProps {
  search: ReturnType<typeof useRegistry>
  installing: string | null
  installed: readonly string[]
  onOpen(entry: RegistryEntry): void
  /**
   * Undefined leaves the install buttons out.
   */
  onInstall: ((entry: RegistryEntry) => void) | undefined
}

/**
 * Null entries mean that no page has arrived for this search: placeholders while it loads, and
 * nothing after a failure, since the dialog shows the notice. An empty list is a real answer and
 * gets its own text.
 */
function Entries({ search, installing, installed, onOpen, onInstall }: EntriesProps) {
  const { entries, loading, more } = search
  if (!entries) {
    return loading ? (
      <div role="status" aria-busy aria-label={translate('composer.menu_loading')} className={styles.coming}>
        {[0, 1, 2].map((row) => (
          <Skeleton key={row} height={52} delay={150} />
        ))}
      </div>
    ) : null
  }
  if (entries.length === 0) return <p role="status">{translate('account_connectors.empty')}</p>
  return (
    <>
      <ul className={styles.entries}>
        {entries.map((entry) => {
          const { name, title, description, configs } = entry
          const isInstalled = installed.includes(name)
          const label = translate(isInstalled ? 'registry.installed' : 'registry.install')
          return (
            <li key={name}>
              <button type="button" className={styles.open} onClick={() => onOpen(entry)}>
                <b>{title}</b>
                <code>{name}</code>
                <small>{description}</small>
              </button>
              {configs[0] && <CopyButton name={name} config={configs[0]} title={title} />}
              {configs[0] && onInstall && (
                <Button
                  data-size="compact"
                  aria-label={`${label}: ${title}`}
                  loading={installing === name}
                  disabled={isInstalled || installing !== null}
                  focusableWhenDisabled
                  onClick={() => onInstall(entry)}
                >
                  {label}
                </Button>
              )}
            </li>
          )
        })}
      </ul>
      {more && (
        <Button className={styles.more} variant="ghost" loading={loading} onClick={() => void more()}>
          {translate('registry.more')}
        </Button>
      )}
    </>
  )
}

const COPIED_MS = 2000

/**
 * copied counts clicks and is not a mere flag. A second click within the two seconds turns 1 into
 * 2, which runs the effect again, clears the old timer and gives the label its full time anew. The
 * count rises only if copyText reports success.
 */
function CopyButton({ name, config, title }: { name: string; config: RegistryConfig; title: string }) {
  const [copied, setCopied] = useState(0)
  useEffect(() => {
    if (!copied) return
    const timer = setTimeout(() => setCopied(0), COPIED_MS)
    // Also stops the timer when the button goes away, as when an entry is opened.
    return () => clearTimeout(timer)
  }, [copied])
  const label = translate(copied ? 'action.copied' : 'registry.copy')
  return (
    <Button
      variant="ghost"
      data-size="compact"
      aria-label={`${label}: ${title}`}
      icon={copied ? <CheckIcon /> : undefined}
      onClick={() => copyText(registryPortableJson(name, config).json) && setCopied((count) => count + 1)}
    >
      {label}
    </Button>
  )
}

interface EntryProps extends Pick<McpRegistryDialogProps, 'api' | 'registry' | 'onImported'> {
  entry: RegistryEntry
  onFailed(): void
}

/**
 * Shows every setup of the entry, where the list acts on the first alone. An entry without any
 * gets a text in their place.
 */
function Entry({ api, registry, onImported, entry, onFailed }: EntryProps) {
  const { name, title, version, transports, description, configs } = entry
  return (
    <>
      <p className={styles.facts}>{[translate('update.version', { version }), ...transports].join(' · ')}</p>
      <p>{description}</p>
      {registry && (
        <Button
          variant="ghost"
          className={styles.record}
          onClick={() => void api.openExternal(recordAddress(registry, entry)).catch(onFailed)}
        >
          {translate('plugins.details.source')}
        </Button>
      )}
      {configs.map((config, at) => {
        // The text shown or imported comes from the same function that CopyButton uses, so both
        // are the same JSON, known tools included.
        const { json } = registryPortableJson(name, config)
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: none moves
          <div key={at} className={styles.config}>
            {onImported ? (
              <PortableImportPanel api={api} given={json} onChanged={onImported} />
            ) : (
              <TextArea
                mono
                readOnly
                rows={6}
                label={translate('registry.portable')}
                value={json}
                onFocus={({ currentTarget }) => currentTarget.select()}
              />
            )}
            <CopyButton {...{ name, config, title }} />
          </div>
        )
      })}
      {configs.length === 0 && <p>{translate('registry.manual')}</p>}
    </>
  )
}
