/*
 * Holds one menu's handle and gives it to the parts below by context. The options go to
 * usePrimitive, the handle that comes back is published to the page's controller, and the children
 * render inside the providers for the handle and the portal's container. When items are given as
 * data, a popup built from them goes to DefaultContent along with the children.
 */
import type { ReactNode } from 'react'
import { publishControllerHandle } from '#renderer/kit/core/react/controllers.ts'
import { PrimitiveProvider } from '#renderer/kit/core/react/handle.ts'
import { PortalContainerContext, usePortalContainer } from '#renderer/kit/core/react/portal.ts'
import { usePrimitive } from '#renderer/kit/core/react/usePrimitive.ts'
import { DefaultContent } from '#renderer/kit/pickers/DefaultContent.tsx'
import { menu } from './definition.ts'
import { MenuItemsFromData } from './MenuItemsFromData.tsx'
import { MenuPopup } from './menuParts.tsx'
import type { MenuOptions } from './types.ts'

export interface MenuRootProps extends Omit<MenuOptions, 'parent' | 'onOpenChange'> {
  onOpenChange?(open: boolean): void
  children?: ReactNode
}

/** A menu, with its trigger and its popup among the children. One whose items are data needs no popup of the page's. */
export function MenuRoot({ children, container, onOpenChange, ...options }: MenuRootProps): ReactNode {
  // Stays undefined if the page gave no callback; otherwise just open is handed on, without
  // further arguments.
  const told = onOpenChange && ((open: boolean) => onOpenChange(open))
  const handle = usePrimitive(menu, { ...options, onOpenChange: told })
  publishControllerHandle(options.controller, handle)
  const { items } = options
  // An empty list still makes a popup, with nothing in it.
  const popup = items && (
    <MenuPopup>
      <MenuItemsFromData items={items} />
    </MenuPopup>
  )
  return (
    <PrimitiveProvider handle={handle}>
      <PortalContainerContext value={usePortalContainer(container)}>
        <DefaultContent wanted={items !== undefined} type={MenuPopup} content={popup}>
          {children}
        </DefaultContent>
      </PortalContainerContext>
    </PrimitiveProvider>
  )
}
