import { type ComponentType, createElement, type ReactNode } from 'react'

export interface LateComponent<Props extends object> {
  /** Nothing until it is filled. */
  Draw: ComponentType<Props>
  isFilled(): boolean
}

/** A component that the kit shows and somebody else has. That one fills it, once, before the pages render. */
export function lateComponent<Props extends object>(): [
  LateComponent<Props>,
  (component: ComponentType<Props>) => void,
] {
  let component: ComponentType<Props> | null = null
  const late = {
    Draw: (props: Props): ReactNode => (component ? createElement(component, props) : null),
    isFilled: () => component !== null,
  }
  return [late, (given) => void (component = given)]
}
