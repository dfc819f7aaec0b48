/** The folders whose code goes into the main process. It is read before the packages are installed. */
export const mainProcess = ['lib', 'common', 'shell', 'main', 'bridge', 'workers']
