/** Adding and removing catalogs, below what they offer. */
import { type ReactNode, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { Marketplace } from '#core/engine/plugins.ts'
import { noteMarketplaceRemoved } from '#renderer/apps/plugins/removedMarketplaces.ts'
import { removeMarketplace } from '#renderer/apps/plugins/requests.ts'
import { RemovalDialog } from '#renderer/customize/shared/RemovalDialog.tsx'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ChevronDownIcon } from '#renderer/kit/icons/icons.ts'
import { Menu, MenuItem } from '#renderer/kit/menu/Menu.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { AddCatalogDialog } from './AddCatalogDialog.tsx'
import { marketplaceLabel } from './candidates.ts'

interface CatalogsFootProps {
  api: HostApi
  catalogs: readonly Marketplace[]
  /**
   * Called after a catalog was added and after each attempt to remove one, so the owner can read
   * the catalogs anew.
   */
  onChanged(): void
}

/**
 * Adding is possible even with no catalog left; the menu for removing them appears once there is
 * at least one.
 */
export function CatalogsFoot({ api, catalogs, onChanged }: CatalogsFootProps): ReactNode {
  const toasts = useToastManager()
  const [isAdding, setAdding] = useState(false)
  // The catalog whose removal waits for a yes; null means that nothing is asked. The whole record
  // is kept, so the dialog can still name it if the list changes meanwhile.
  const [removing, setRemoving] = useState<Marketplace | null>(null)

  // Runs after the person has confirmed. The outcome is told in a toast, because the dialog is
  // closed by then.
  async function remove(catalog: Marketplace) {
    // Closing comes before the request, so the confirming button can't be pressed a second time
    // while the first removal is under way.
    setRemoving(null)
    const { ok, problem } = await removeMarketplace(api, catalog.name)
    // Noted on success alone. The note keeps a removed catalog from being made known again at the
    // next look, and it makes the empty list offer to restore the usual catalogs, which would be
    // wrong after a removal that failed.
    if (ok) noteMarketplaceRemoved(catalog.name)
    const name = marketplaceLabel(catalog)
    toasts.add({
      title: ok ? translate('plugins.catalog.removed', { name }) : (problem ?? translate('plugins.not_done')),
    })
    // Also after a failure: the list then shows what the host really holds.
    onChanged()
  }

  return (
    <footer>
      <Button variant="ghost" data-size="compact" onClick={() => setAdding(true)}>
        {translate('plugins.catalog.add')}
      </Button>
      {catalogs.length > 0 && (
        <Menu
          trigger={
            <Button variant="ghost" data-size="compact">
              {translate('plugins.browse.sources')}
              <ChevronDownIcon size={12} />
            </Button>
          }
        >
          {catalogs.map((catalog) => (
            <MenuItem
              key={catalog.name}
              tone="danger"
              label={`${translate('plugins.catalog.remove')} · ${marketplaceLabel(catalog)}`}
              onClick={() => setRemoving(catalog)}
            />
          ))}
        </Menu>
      )}
      {isAdding && (
        <AddCatalogDialog
          api={api}
          onClose={() => setAdding(false)}
          onAdded={() => {
            // The dialog goes first, then the catalogs are read again, with the new one among
            // them.
            setAdding(false)
            onChanged()
          }}
        />
      )}
      {removing && (
        <RemovalDialog
          title={translate('plugins.catalog.remove_title', { name: marketplaceLabel(removing) })}
          line={translate('plugins.catalog.remove_line')}
          onClose={() => setRemoving(null)}
          onRemove={() => void remove(removing)}
        />
      )}
    </footer>
  )
}
