/*
 * Draws a password field whose text is held by the parent. Typing is reported through
 * `onValueChange`, and a changed `value` is written back to the element by a layout effect rather
 * than passed to React as a prop.
 */
import { type ComponentPropsWithoutRef, type ReactNode, type Ref, useLayoutEffect, useRef } from 'react'
import fields from '#renderer/kit/field/fields.module.css'
import { mergeRefs } from '#renderer/kit/core/react/elementProps.ts'

interface SecretInputProps extends Omit<ComponentPropsWithoutRef<'input'>, 'value' | 'type' | 'onChange'> {
  value: string
  onValueChange(value: string): void
  ref?: Ref<HTMLInputElement>
}

/** What is typed is never an attribute, which a copy of the page would hold. */
export function SecretInput({ value, onValueChange, ref, ...props }: SecretInputProps): ReactNode {
  const own = useRef<HTMLInputElement>(null)
  useLayoutEffect(() => {
    // After typing, the element already holds the text; writing it again could move the caret.
    if (own.current && own.current.value !== value) own.current.value = value
  }, [value])
  return (
    <input
      {...props}
      ref={mergeRefs(own, ref)}
      type="password"
      className={fields.box}
      autoComplete="off"
      autoCorrect="off"
      autoCapitalize="off"
      spellCheck={false}
      onInput={({ currentTarget }) => onValueChange(currentTarget.value)}
    />
  )
}
