/** For a name that another person chose: a mark that turns the writing direction lets `fdp.exe` read as `exe.pdf`. */
export const withoutDirectionMarks = (name: string): string => name.replace(/\p{Bidi_Control}/gu, '_')
