/**
 * Frames have no right to send forms, and without it the browser doesn't even tell their scripts that somebody wants to. This
 * does, in the browser's place: as anywhere else, but that nothing is sent.
 */
export function tellOfForms(): void {
  // Their scripts come first, whatever they do with the event.
  const later = (event: Event, then: () => void) => setTimeout(() => event.defaultPrevented || then())

  const capture = true
  addEventListener(
    'click',
    (event) => {
      const button = event.composedPath().find(isSubmitButton)
      if (button?.form) later(event, () => submit(button.form!, button))
    },
    capture,
  )
  addEventListener(
    'keydown',
    (event) => {
      const field = event.composedPath()[0]
      if (event.key !== 'Enter' || event.isComposing || !isWritten(field) || !field.form) return
      const { form } = field
      // With a button, the browser presses that.
      const isAlone = [...form.elements].every(
        (other) => other === field || !(isWritten(other) || isSubmitButton(other)),
      )
      if (isAlone) later(event, () => submit(form, null))
    },
    capture,
  )
  HTMLFormElement.prototype.requestSubmit = function (button = null) {
    submit(this, button)
  }
}

type SubmitButton = HTMLButtonElement | HTMLInputElement

const isSubmitButton = (target: unknown): target is SubmitButton =>
  (target instanceof HTMLButtonElement && target.type === 'submit') ||
  (target instanceof HTMLInputElement && (target.type === 'submit' || target.type === 'image'))

const isWritten = (target: unknown): target is HTMLInputElement =>
  target instanceof HTMLInputElement &&
  !/^(button|checkbox|color|file|hidden|image|radio|range|reset|submit)$/.test(target.type)

function submit(form: HTMLFormElement, submitter: HTMLElement | null) {
  const button = isSubmitButton(submitter) ? submitter : null
  if (!form.noValidate && !button?.formNoValidate && !form.reportValidity()) return
  const goesOn = form.dispatchEvent(new SubmitEvent('submit', { bubbles: true, cancelable: true, submitter }))
  // This one only closes what it stands in.
  if (goesOn && (button?.formMethod || form.method) === 'dialog') form.closest('dialog')?.close(button?.value)
}
