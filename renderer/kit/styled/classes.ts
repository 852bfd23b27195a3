import styles from './classes.module.css'

/**
 * Looks that several components share, as class names. Join them with a component's own:
 *
 *     <div className={`${classes.overlay} ${classes.anchored} ${styles.menu}`}>
 *
 * The focus ring needs none: every element shows it for the keyboard. What touches its neighbours says
 * `data-ring="inside"`.
 */
export const classes = {
  /** What floats for a moment: its ground, its edge, and how it arrives and leaves. */
  overlay: 'glass',
  /** A popup that is placed beside something: never larger than the room there, and scrolls inside. */
  anchored: styles.anchored!,
  /** A row that one picks from a menu, a list or a palette: icon, words, second line (`small`), `end`. */
  action: styles.action!,
  /** What stands at the far edge of an `action`: keys, a count, an arrow. */
  end: styles.end!,
  /** One of the words in a row that lead to a panel or a part of a list. Its states are the component's own. */
  tab: styles.tab!,
  /** Buttons at the start of a pane's bar: one of a few ways to look at what is in it. */
  modes: styles.modes!,
  /** What is open in a pane, in one line that scrolls. */
  leaves: styles.leaves!,
  /** One of `leaves`: a button, or a button and `shut`. The one beside the current one says `data-visible`. */
  leaf: styles.leaf!,
  /** The cross that closes a `leaf`. */
  shut: styles.shut!,
  /** Something goes on. Stands where the icon stood, so that nothing moves. */
  spinner: styles.spinner!,
  /** Only for screen readers. */
  unseen: 'unseen',
}
