/*
 * Draws the first page into the root element, which must already exist.
 */
import '#core/look/index.css'
import { createRoot } from 'react-dom/client'
import { FirstPage } from './FirstPage.tsx'

createRoot(document.getElementById('root')!).render(<FirstPage />)
