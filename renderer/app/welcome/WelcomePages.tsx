export const WebWelcomePage = () => null
export const EngineWelcomePage = () => null
