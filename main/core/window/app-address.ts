export const appScheme = 'vrd'
export const appHost = 'desktop'

/** The one address that the window ever shows. The gate answers no other. */
export const rendererUrl = `${appScheme}://${appHost}/index.html`
