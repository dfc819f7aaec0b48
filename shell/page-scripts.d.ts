/** A file of `in-page/`, bundled into a text that defines its exports as the variable `script`. */
declare module '*?script' {
  const text: string
  export default text
}
