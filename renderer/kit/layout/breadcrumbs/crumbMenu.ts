import type { ReactElement, ReactNode } from 'react'
import { lateComponent } from '#renderer/kit/styled/lateComponent.tsx'

export interface CrumbMenuProps {
  trigger: ReactElement
  align: 'start' | 'center' | 'end'
  tooltip: ReactNode
  tooltipShouldOpen(): boolean
  children: ReactNode
}

/** The kit's menu. Without it a crumb leads only where it would without a menu. */
export const [crumbMenu, fillCrumbMenu] = lateComponent<CrumbMenuProps>()
