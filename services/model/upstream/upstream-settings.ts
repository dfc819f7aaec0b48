export interface UpstreamSettings {
  form: 'chat-completions' | 'responses'
  /** Where requests are posted. */
  url: URL
  /** Empty for a service that asks for none. */
  key: string
  name: string
}

/** Nothing when no real model is asked for. The end of the address tells the form; a bare base means Chat Completions. */
export function readUpstreamSettings(environment: NodeJS.ProcessEnv): UpstreamSettings | undefined {
  const { VIRELO_MODEL_URL: address = '', VIRELO_MODEL_KEY = '', VIRELO_MODEL_NAME: name = '' } = environment
  const key = VIRELO_MODEL_KEY.trim()
  if (!address && !key && !name) return undefined
  const url = URL.canParse(address) ? new URL(address) : undefined
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) {
    throw new Error('VIRELO_MODEL_URL must be an http or https address without a user name or password')
  }
  if (!name) throw new Error('VIRELO_MODEL_NAME must name the model at VIRELO_MODEL_URL')
  if (/[^!-~]/.test(key)) throw new Error('VIRELO_MODEL_KEY holds a character that no key has')
  const path = url.pathname.replace(/\/+$/, '')
  const form = path.endsWith('/responses') ? 'responses' : 'chat-completions'
  url.pathname = form === 'responses' || path.endsWith('/chat/completions') ? path : `${path}/chat/completions`
  return { form, url, key, name }
}
