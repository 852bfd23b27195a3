/** What the two ends take from the channel table. */
import type { Off } from '#core/signal.ts'
import type { channels } from './table.ts'

type Table = typeof channels

export type ChannelName = keyof Table

type Speaking<Way> = { [Name in ChannelName]: Table[Name]['way'] extends Way ? Name : never }[ChannelName]

export type Invocation = Speaking<'invoke'>
export type Message = Speaking<'send'>
export type Push = Speaking<'push'>

/** The signature in a channel's line, and its two halves. */
export type Call<Name extends ChannelName> = NonNullable<Table[Name]['call']>
export type Values<Name extends ChannelName> = Parameters<Call<Name>>
export type Answer<Name extends ChannelName> = ReturnType<Call<Name>>

// The host's end ----------------------------------------------------------------------------------------------------

/** Asked by pages of two kinds, so whoever answers looks at the sender itself. */
export type FloatingInvocation = `vl:floating-${'state' | 'set' | 'ask' | 'command' | 'hide'}`

/** Asked by main windows alone. */
export type WindowInvocation = Exclude<Invocation, FloatingInvocation>

/**
 * Who answers what: `satisfies Partial<Handlers<WindowContext>>` beside a service, `Handlers<WindowContext>` where all
 * come together. An answer is one of the table's, or a promise of it.
 */
export type Handlers<Window, Names extends Invocation = WindowInvocation> = {
  [Name in Names]: (window: Window, ...values: Values<Name>) => Answer<Name> | Promise<Answer<Name>>
}

// The page's end ----------------------------------------------------------------------------------------------------

/** What may be null or undefined may be left out at the end. */
type EndLeftOut<All extends unknown[]> = All extends [...infer Head, infer Last]
  ? [Last] extends [NonNullable<Last>]
    ? All
    : All extends [...Head, ...infer End]
      ? [...EndLeftOut<Head>, ...Partial<End>]
      : never
  : All

export type Ask<Name extends Invocation> = (...values: EndLeftOut<Values<Name>>) => Promise<Answer<Name>>
export type Tell<Name extends Message> = (...values: Values<Name>) => void
export type Hear<Name extends Push> = (listener: Call<Name>) => Off

/**
 * The bridge's wire, once it knows the table. Null is sent for what a page left out; what is undefined must not be sent
 * at all, because the wire would make it null.
 */
export interface ChannelPort {
  invoke<Name extends Invocation>(channel: Name, ...values: Values<Name>): Promise<Answer<Name>>
  send<Name extends Message>(channel: Name, ...values: Values<Name>): void
  listen<Name extends Push>(channel: Name, hear: Call<Name>): Off
}
