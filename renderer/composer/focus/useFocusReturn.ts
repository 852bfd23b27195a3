import { type RefObject, useLayoutEffect } from 'react'
import { claimFocus, passFocusOn } from './focusReturn.ts'

/** The field takes the focus when it is asked for, and hands it on when it goes. */
export function useFocusReturn(field: RefObject<HTMLTextAreaElement | null>, disabled: boolean): void {
  // In the same moment in which the old field goes: a key that fell between them would be a shortcut.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a field that is enabled again has another try
  useLayoutEffect(() => (field.current ? claimFocus(field.current) : undefined), [field, disabled])

  // This runs while the field is still in the page, and so still has the focus.
  useLayoutEffect(() => {
    const own = field.current
    return () => {
      if (own && own === document.activeElement) passFocusOn()
    }
  }, [field])
}
