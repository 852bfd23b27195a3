import { VuzezNavButton } from './VuzezNavButton.tsx'

/** The Vuzez's place in the sidebar. */
export const CrewRow = () => (
  <div data-sidebar-vuzez-section="">
    <div data-vuzez-row="">
      <VuzezNavButton collapsed={false} />
    </div>
  </div>
)
