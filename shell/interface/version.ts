/** What is built against the guests' debugger, as the browser automation is, names the version that it was tried with. */
export const shellVersion = '1.0.0'
