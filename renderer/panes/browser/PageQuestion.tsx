/** What a page asks, in its place: the page waits for the answer, and nothing else does. */
import { type FormEvent, type KeyboardEvent, type ReactNode, useEffect, useId, useState } from 'react'
import type { BrowserQuestion } from '#core/records/browser.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { useArmed } from '#renderer/kit/button/useArmed.ts'
import { announce } from '#renderer/kit/core/page/announce.ts'
import fields from '#renderer/kit/field/fields.module.css'
import styles from './question.module.css'
import type { SideBrowser } from './sideBrowser.ts'

/** What the application asks about the page. Whoever presses Enter without reading has said no. */
const ours = {
  downloads: { heading: 'browser.question.downloads', no: 'browser.question.refuse', yes: 'browser.question.save' },
  resend: { heading: 'browser.question.resend', no: 'action.cancel', yes: 'browser.question.resend_yes' },
} as const

/** It comes while the person types or clicks in the page. */
const armingMs = 400

/**
 * `useState` takes the text just once, at mounting. The stage therefore keys this component by the
 * question's id, and a following question gets its own text and its own wait.
 */
export function PageQuestion({ question, browser }: { question: BrowserQuestion; browser: SideBrowser }): ReactNode {
  const { kind, message, again } = question
  const [title, words] = [useId(), useId()]
  // Until this turns true, `answer` does nothing, so an Enter that was still meant for the page is
  // lost and doesn't reply.
  const isArmed = useArmed(armingMs)
  const [text, write] = useState(question.text)
  // Null for what the page asks itself. The heading is then the address it comes from, such as
  // `a.org`, except for a colour, which has a heading of its own.
  const own = kind === 'downloads' || kind === 'resend' ? ours[kind] : null
  const heading = own
    ? translate(own.heading, { site: question.from })
    : kind === 'colour'
      ? translate('browser.question.colour')
      : question.from
  const isAnswerWritten = kind === 'prompt' || kind === 'colour'
  // A question without a message is read as its heading alone. With one it becomes `a.org: Your
  // name?`.
  useEffect(() => announce([heading, message].filter(Boolean).join(': ')), [heading, message])

  // The test for the wait sits here and not just on the buttons, because Escape passes through
  // none of them. The text goes along when a written answer is accepted; a refusal carries none.
  function answer(accept: boolean, silence = false) {
    if (isArmed) browser.answer(question.id, accept, { silence, ...(isAnswerWritten && accept ? { text } : {}) })
  }
  function submit(event: FormEvent) {
    // Otherwise the form would be sent and the window would load anew.
    event.preventDefault()
    answer(true)
  }
  function hearKey(event: KeyboardEvent) {
    if (event.key !== 'Escape') return
    event.preventDefault()
    // Escape has done its work as a no here, and what lies further out must not act on it too.
    event.stopPropagation()
    answer(false)
  }
  // The stage gives focus as soon as the question appears, when the buttons still wait. They have
  // to be focusable while disabled, or the keyboard would find no place in an alert.
  const press = { 'data-size': 'compact', disabled: !isArmed, focusableWhenDisabled: true }
  return (
    <div className={styles.cover}>
      {/* No dialog: that would take the window's keys as well. */}
      <form
        aria-labelledby={title}
        aria-describedby={message ? words : undefined}
        data-page-question={kind}
        className={joinClasses('raised', styles.question)}
        onSubmit={submit}
        onKeyDown={hearKey}
      >
        <h3 id={title}>{heading}</h3>
        {message && (
          <p id={words} className="scroll" dir="auto">
            {message}
          </p>
        )}
        {isAnswerWritten && (
          <span className={fields.box}>
            <input
              type={kind === 'colour' ? 'color' : 'text'}
              aria-labelledby={message ? words : title}
              autoComplete="off"
              dir="auto"
              value={text}
              onFocus={({ currentTarget }) => currentTarget.select()}
              onChange={({ currentTarget }) => write(currentTarget.value)}
            />
          </span>
        )}
        <footer>
          {/* What stands first gets the keyboard. */}
          {own && (
            <Button {...press} onClick={() => answer(false)}>
              {translate(own.no)}
            </Button>
          )}
          <Button {...press} type="submit" variant={own ? 'glass' : 'primary'}>
            {translate(own?.yes ?? 'action.ok')}
          </Button>
          {(kind === 'confirm' || isAnswerWritten) && (
            <Button {...press} onClick={() => answer(false)}>
              {translate('action.cancel')}
            </Button>
          )}
          {again && (
            <Button {...press} variant="ghost" onClick={() => answer(false, true)}>
              {translate('browser.question.silence')}
            </Button>
          )}
        </footer>
      </form>
    </div>
  )
}
