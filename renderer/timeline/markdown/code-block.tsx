/*
 * Draws a block of code under a header with its language and a copy button. Circled digits in the
 * coloured content are drawn as badges, while the button gets the plain text of the code, so a
 * copy holds the characters and not the drawings.
 */
import { useCopy } from '../../base/index.ts'
import { useMessages } from '../../i18n/index.ts'
import { Button, type Code, classNames, Icon, useColouredCode } from '../../ui/index.ts'
import { badgeCircledDigits } from './markdown-icons.tsx'

export function CodeBlock(code: Code) {
  const { language, content } = useColouredCode(code, badgeCircledDigits)
  return (
    <div className="chat-md-code-block">
      <div className="chat-md-code-header">
        <span className="chat-md-code-lang">{language}</span>
        <CopyCodeButton text={code.text} />
      </div>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: It has to take the focus for the keys to scroll it. */}
      <pre className="chat-md-pre" tabIndex={0}>
        <code className={classNames('hljs', language && `language-${language}`)}>{content}</code>
      </pre>
    </div>
  )
}

/**
 * With an empty text a click does nothing, as the handler tests the text before it calls copy.
 */
function CopyCodeButton({ text }: { text: string }) {
  const { translate } = useMessages('agent')
  const { copied, failure, copy } = useCopy({ copiedMs: 1500, failedMs: 1500 })
  // This label counts only while nothing is marked as copied; the copied state is tested first.
  const plainOrFailed = failure === undefined ? 'citations.copy' : 'citations.copyFailed'
  return (
    <Button
      variant="ghost"
      size="sm"
      className="chat-md-copy-btn"
      aria-label={translate('citations.copyCode')}
      onClick={() => text && copy(text)}
    >
      <Icon name={copied ? 'Check' : 'Copy'} size={14} />
      {translate(copied ? 'citations.copied' : plainOrFailed)}
    </Button>
  )
}
