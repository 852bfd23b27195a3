/*
 * Draws the top of the plugins page, for the installed list as well as for the catalogs. One flag,
 * browses, decides the subtitle, the info button and what the main button does. Ways of adding are
 * only reported through onAdd, and the parent opens the matching dialog.
 */
import type { ReactNode } from 'react'
import { CustomizePageHeader } from '#renderer/customize/place/CustomizePageHeader.tsx'
import { browsePlugins } from '#renderer/foundation/state/shared/customize.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, IconButton, SplitButton } from '#renderer/kit/button/Buttons.tsx'
import { ChevronDownIcon, InfoIcon, RefreshIcon } from '#renderer/kit/icons/icons.ts'
import { Menu, MenuItem } from '#renderer/kit/menu/Menu.tsx'
import { Tooltip } from '#renderer/kit/tooltip/Tooltip.tsx'
import styles from './page.module.css'

/** 'off': it is put there without being asked about. 'agent': somebody else makes it. */
export type AddWay = 'source' | 'off' | 'agent'

interface PluginsHeaderProps {
  /**
   * True while the catalogs are shown, false for the installed list.
   */
  browses: boolean
  /**
   * Turns the icon and disables the refresh button. The button can still hold focus while
   * disabled, so a keyboard user does not lose their place during a refresh.
   */
  refreshing: boolean
  onRefresh(): void
  /**
   * Receives 'source', 'off' or 'agent'. Going to the catalogs is not one of these ways and does
   * not pass through here.
   */
  onAdd(way: AddWay): void
}

/**
 * The main button leads one step further from where one is: from the list to the catalogs, and
 * from the catalogs to adding from a source. In the list, a separate button offers the source
 * directly. The menu beside it has the same three ways in both places.
 */
export const PluginsHeader = ({ browses, refreshing, onRefresh, onAdd }: PluginsHeaderProps): ReactNode => (
  <CustomizePageHeader
    title={translate('customize.plugins')}
    subtitle={browses ? translate('customize.plugins.subtitle') : undefined}
    action={
      <>
        {browses && (
          <Tooltip label={translate('plugins.info')}>
            <button type="button" aria-label={translate('plugins.info_label')} className={styles.info}>
              <InfoIcon />
            </button>
          </Tooltip>
        )}
        <IconButton
          label={translate('plugins.refresh')}
          icon={<RefreshIcon className={refreshing ? styles.turning : undefined} />}
          disabled={refreshing}
          focusableWhenDisabled
          onClick={onRefresh}
        />
        {!browses && (
          <Button className={styles.spare} onClick={() => onAdd('source')}>
            {translate('plugins.from_source')}
          </Button>
        )}
        <SplitButton role="group" aria-label={translate('plugins.add')}>
          <Button variant="primary" onClick={() => (browses ? onAdd('source') : browsePlugins())}>
            {translate(browses ? 'plugins.from_source' : 'plugins.add')}
          </Button>
          <Menu
            align="end"
            trigger={
              <Button variant="primary" aria-label={translate('plugins.add')}>
                <ChevronDownIcon size={12} />
              </Button>
            }
          >
            <MenuItem label={translate('plugins.from_source')} onClick={() => onAdd('source')} />
            <MenuItem label={translate('plugins.install_off')} onClick={() => onAdd('off')} />
            <MenuItem label={translate('plugins.by_agent')} onClick={() => onAdd('agent')} />
          </Menu>
        </SplitButton>
      </>
    }
  />
)
