/** One namespace in one language: a tree whose leaves are texts. */
export type MessageTree = string | readonly MessageTree[] | { readonly [segment: string]: MessageTree }

/** What another language must supply: the same tree, with texts of its own. */
export type Translation<Tree> = Tree extends string
  ? string
  : { readonly [Segment in keyof Tree]: Translation<Tree[Segment]> }

type Segments<Tree> = Tree extends readonly unknown[] ? keyof Tree & `${number}` : keyof Tree & string

/** Every dot path that ends at a text. */
export type PathOf<Tree> = {
  [Segment in Segments<Tree>]: Tree[Segment] extends string ? Segment : `${Segment}.${PathOf<Tree[Segment]>}`
}[Segments<Tree>]

export type TextAt<Tree, Path> = Path extends `${infer Segment extends keyof Tree & string}.${infer Rest}`
  ? TextAt<Tree[Segment], Rest>
  : Tree[Path & keyof Tree]

type PlaceholderOf<Text> = Text extends `${string}{{${infer Name}}}${infer Rest}` ? Name | PlaceholderOf<Rest> : never

export type MessageValues = Readonly<Record<string, string | number>>

/** The arguments after the key: a value for each placeholder of the text, or none at all. */
export type ValuesFor<Text> = [PlaceholderOf<Text>] extends [never]
  ? []
  : [values: Record<PlaceholderOf<Text>, string | number>]
