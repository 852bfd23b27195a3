/*
 * Offers two ways to a new connector behind one button: entering it by hand, or taking it over
 * from another program. It keeps no state and opens nothing itself; the caller's two callbacks
 * decide what a choice leads to.
 */
import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ChevronDownIcon } from '#renderer/kit/icons/icons.ts'
import { Menu, MenuItem } from '#renderer/kit/menu/Menu.tsx'

export const AddConnectorMenu = ({ onHand, onImport }: { onHand(): void; onImport(): void }): ReactNode => (
  <Menu
    align="end"
    trigger={
      <Button variant="primary">
        {translate('connectors.add')}
        <ChevronDownIcon size={12} />
      </Button>
    }
  >
    <MenuItem
      label={translate('connectors.add.hand')}
      detail={translate('connectors.add.hand_hint')}
      onClick={onHand}
    />
    <MenuItem
      label={translate('connectors.add.from_app')}
      detail={translate('connectors.add.import_hint')}
      onClick={onImport}
    />
  </Menu>
)
