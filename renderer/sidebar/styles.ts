/** The looks of the left column, also for what takes its place or stands in it. */
export { default as sessionListStyles } from './list.module.css'
export { default as sessionRowStyles } from './sidebar.module.css'
