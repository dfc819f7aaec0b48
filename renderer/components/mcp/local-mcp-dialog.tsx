/*
 * Lets the user switch the local MCP service on and enter its two paths. The store reads the
 * stored configuration, holds the form apart from it and does the saving; the components here draw
 * its state and pass edits back. The path fields appear only while the switch is on, but their
 * text stays in the store when they are hidden. Retrying after an error reads the configuration
 * again, whichever step had failed.
 */
import type { McpConfigView } from '../../../common/agent/index.ts'
import { useOwnedStore, useStore } from '../../base/index.ts'
import {
  Button,
  CloseButton,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  Field,
  Icon,
  Input,
  Label,
  RetryNotice,
  Switch,
} from '../../ui/index.ts'
import { LocalMcpStore } from './local-mcp-store.ts'
import './local-mcp.css'

/**
 * The dialog counts as open for as long as it is mounted, so a change of its open state can only
 * mean closing, and the host must then stop rendering it. A successful save does not close it: the
 * confirmation appears inside, and the user leaves when ready.
 */
export function LocalMcpDialog({ onClose }: { onClose: () => void }) {
  const store = useOwnedStore(() => new LocalMcpStore(window.desktop))
  const { view, enabled, loading, saving, error, success } = useStore(store)

  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent className="vrd-local-mcp" showCloseButton={false}>
        <DialogHeader>
          <small>智能体应用</small>
          <DialogTitle>本地 MCP 服务</DialogTitle>
          <DialogDescription>
            配置后，智能体可以通过本机 stdio
            服务调用已安装的本地科学工具。服务不监听网络端口，也不会自动把本地输入上传到云端。
          </DialogDescription>
        </DialogHeader>
        <CloseButton label="关闭本地 MCP 设置" data-slot="dialog-close" onClick={onClose} />
        {loading ? <p role="status">正在读取配置…</p> : view && <StoredStatus view={view} />}
        <Label>
          <Switch
            aria-label="启用本地 MCP"
            checked={enabled}
            disabled={saving || loading}
            onCheckedChange={enabled => store.edit({ enabled })}
          />
          启用本地 MCP
          <small>仅对新启动的智能体运行时生效</small>
        </Label>
        {enabled && (
          <>
            <PathField store={store} field="python" />
            <PathField store={store} field="repository" />
          </>
        )}
        <small className="vrd-local-mcp-line">
          <Icon name="Shield" size={14} />
          配置只保存可执行文件和仓库路径，不保存 token、HTTP header 或自定义命令参数。
        </small>
        <small aria-live="polite">{saving ? '正在保存…' : success}</small>
        {error && (
          <RetryNotice disabled={saving} onRetry={() => store.load()}>
            {error}
          </RetryNotice>
        )}
        <DialogFooter>
          <Button disabled={saving} onClick={onClose}>
            取消
          </Button>
          <Button variant="primary" disabled={saving || loading} onClick={() => store.save()}>
            保存配置
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

/**
 * Describes the configuration as last read or saved, not the form, so flipping the switch changes
 * nothing here until a save succeeds.
 */
function StoredStatus({ view: { configured, cloudEnabled } }: { view: McpConfigView }) {
  return (
    <p className="vrd-local-mcp-line">
      <span className="vrd-dot" data-tone={configured ? 'success' : 'muted'} />
      {configured ? '已配置本地服务' : '尚未配置本地服务'}
      <small>{cloudEnabled ? '云端 MCP 保持启用' : '云端 MCP 未启用'}</small>
    </p>
  )
}

/**
 * Worked out once when the module loads, because the texts below are constants.
 */
const isWindows = navigator.platform.startsWith('Win')

/**
 * The keys are also the names of the form fields in the store. PathField uses one key to look up
 * the texts, read the value, edit it and open the right chooser, so a key renamed here must be
 * renamed in the store too.
 */
const pathTexts = {
  python: {
    label: 'Python 可执行文件',
    placeholder: isWindows ? '选择 venv\\Scripts\\python.exe' : '选择 Python 可执行文件',
    button: '选择文件',
    help: isWindows
      ? 'Windows 请使用本机 Python 或虚拟环境中的 python.exe，不要选择 WSL 路径。'
      : '请选择与本机架构匹配的 Python 3.12 环境。',
  },
  repository: {
    label: '本地 MCP 仓库目录',
    placeholder: '选择 virelo_mcp 仓库目录',
    button: '选择目录',
    help: '目录中必须包含 services/local_mcp/__main__.py。',
  },
}

/**
 * The path can be typed or chosen, and both ways end in the same store field. Only the chooser
 * button is blocked during a save; typing is not.
 */
function PathField({ store, field }: { store: LocalMcpStore; field: keyof typeof pathTexts }) {
  // The computed key picks the field's own value: for "python" this reads the state's python as
  // path.
  const { [field]: path, saving } = useStore(store)
  const { label, placeholder, button, help } = pathTexts[field]
  return (
    <Field label={label} help={help}>
      {control => (
        <div className="vrd-local-mcp-line">
          <Input
            {...control}
            value={path}
            title={path}
            placeholder={placeholder}
            onChange={event => store.edit({ [field]: event.target.value })}
          />
          <Button disabled={saving} onClick={() => store.choose(field)}>
            {button}
          </Button>
        </div>
      )}
    </Field>
  )
}
