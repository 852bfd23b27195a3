/*
 * Adds a plugin catalog by name and path, either typed or taken from what the host finds. `search`
 * fills `found`, and choosing one of them only copies it into the fields; nothing is added before
 * the form is sent. The request in `add` ends in one of three ways: the caller is told, an
 * approval is asked for with a retry at hand, or a problem is shown. One `busy` stands for both
 * searching and adding, so they exclude each other.
 */
import { type FormEvent, type ReactNode, useId, useRef, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { forgetMarketplaceRemoved, isOurMarketplace } from '#renderer/apps/plugins/removedMarketplaces.ts'
import { addMarketplace, safeMarketplaceName } from '#renderer/apps/plugins/requests.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { TextField } from '#renderer/kit/field/TextField.tsx'
import styles from './form.module.css'
import { type Approval, NetworkApproval } from './NetworkApproval.tsx'

interface AddCatalogDialogProps {
  api: HostApi
  onClose(): void
  onAdded(): void
}

/**
 * Taken from the host's own method, which is optional, hence `NonNullable`.
 */
type FoundCatalogs = Awaited<ReturnType<NonNullable<HostApi['findPluginCatalogs']>>>

/**
 * Open for as long as it is mounted, so the caller removes it, after `onAdded` as well. A wish to
 * close it through `onOpenChange` is ignored while adding or while an approval is pending.
 */
export function AddCatalogDialog({ api, onClose, onAdded }: AddCatalogDialogProps): ReactNode {
  // The submit button sits among the dialog's actions, outside the form, and finds it by this id.
  const form = useId()
  const field = useRef<HTMLInputElement>(null)
  const [name, setName] = useState('')
  const [path, setPath] = useState('')
  const [busy, setBusy] = useState<'search' | 'add' | null>(null)
  // Null before a search has succeeded, empty when one found nothing; only the latter says that
  // there are none.
  const [found, setFound] = useState<FoundCatalogs | null>(null)
  const [problem, setProblem] = useState<string | null>(null)
  const [approval, setApproval] = useState<Approval | null>(null)
  const isComplete = name.trim() !== '' && path.trim() !== ''

  async function search() {
    setBusy('search')
    setProblem(null)
    try {
      setFound((await api.findPluginCatalogs?.()) ?? [])
    } catch {
      setProblem(translate('plugins.catalog.blocked'))
    }
    setBusy(null)
  }

  async function add() {
    // Checked here as well as on the button, since the retry after an approval doesn't go through
    // the button.
    if (busy || !isComplete) return
    // Compares the name in its safe form, so a spelling that turns into one of ours is caught too.
    if (isOurMarketplace(safeMarketplaceName(name))) return setProblem(translate('plugins.catalog.name_ours'))
    setBusy('add')
    setProblem(null)
    const result = await addMarketplace(api, name, path.trim())
    setBusy(null)
    // The retry below is the `add` of this same render: it sends the same name and path again,
    // whatever the fields say by then.
    if (result.ok) {
      // Uses the safe form again. A catalog that was removed once and is now back must not go on
      // counting as removed.
      forgetMarketplaceRemoved(safeMarketplaceName(name))
      onAdded()
    } else if (result.approvalHost) setApproval({ host: result.approvalHost, retry: () => void add() })
    else setProblem(result.problem ?? translate('plugins.not_done'))
  }

  return (
    <ModalDialog
      open
      onOpenChange={(open) => open || busy === 'add' || approval || onClose()}
      title={translate('plugins.catalog.add_title')}
      description={translate('plugins.catalog.add_line')}
      closeLabel={translate('action.close')}
      initialFocus={field}
      actions={
        <>
          <Button variant="ghost" disabled={busy === 'add'} onClick={onClose}>
            {translate('action.cancel')}
          </Button>
          <Button
            variant="primary"
            type="submit"
            form={form}
            loading={busy === 'add'}
            disabled={busy !== null || !isComplete}
          >
            {translate('plugins.catalog.add')}
          </Button>
        </>
      }
    >
      <form
        id={form}
        className={styles.form}
        onSubmit={(event: FormEvent) => {
          // Otherwise the browser would send the form itself and load the page anew.
          event.preventDefault()
          void add()
        }}
      >
        {!!api.findPluginCatalogs && (
          <Button loading={busy === 'search'} disabled={busy !== null} onClick={() => void search()}>
            {translate('catalog.find_local')}
          </Button>
        )}
        {found?.length === 0 && <p role="status">{translate('plugins.catalog.none')}</p>}
        {found?.map((catalog) => (
          <Button
            key={catalog.path}
            variant="ghost"
            title={catalog.path}
            disabled={busy !== null}
            onClick={() => {
              setName(catalog.name)
              setPath(catalog.path)
              setProblem(null)
            }}
          >
            {`${catalog.host} · ${catalog.name}`}
          </Button>
        ))}
        <TextField
          ref={field}
          label={translate('plugins.catalog.name')}
          autoComplete="off"
          readOnly={busy === 'add'}
          value={name}
          onValueChange={setName}
        />
        <TextField
          mono
          label={translate('plugins.catalog.path')}
          autoComplete="off"
          spellCheck={false}
          readOnly={busy === 'add'}
          value={path}
          onValueChange={setPath}
        />
        {problem && (
          <p role="alert" className={styles.problem}>
            {problem}
          </p>
        )}
      </form>
      <NetworkApproval
        api={api}
        approval={approval}
        onEnd={(why) => {
          // With the approval gone the dialog can be closed again. `why` takes the place of the
          // problem shown before.
          setApproval(null)
          setProblem(why)
        }}
      />
    </ModalDialog>
  )
}
