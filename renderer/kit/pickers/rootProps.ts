/*
 * Sorts a root's props into the options that its primitive declares and the rest for the element;
 * a name that `primitive.options` lacks goes to the element, even when its value is undefined.
 */
import type { ElementProps } from '#renderer/kit/core/react/elementProps.ts'
import type { Primitive } from '#renderer/kit/core/types.ts'

/** Tells the options of a component from what its element gets. */
export function splitRootProps<O extends object>(
  primitive: Primitive<O>,
  props: O & object,
): [options: O, elementProps: ElementProps] {
  const options: ElementProps = {}
  const elementProps: ElementProps = {}
  for (const [name, value] of Object.entries(props)) {
    if (Object.hasOwn(primitive.options, name)) options[name] = value
    else elementProps[name] = value
  }
  return [options as O, elementProps]
}
