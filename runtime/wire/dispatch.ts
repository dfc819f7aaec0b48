/*
 * Takes a request from its method name to its handler. The name is looked up among the parameter
 * schemas, then a handler is sought, and only then are the parameters checked, so a handler gets
 * only checked ones.
 */
import * as v from 'valibot'
import { type CheckedParams, paramSchemas, type RequestMethod, rpcErrorCodes } from '../../common/runtime/index.ts'
import type { RequestHandlers } from '../extension.ts'
import { describeIssues } from '../tools/arguments.ts'
import { RpcError } from './rpc-error.ts'

export function checkParams<Method extends RequestMethod>(method: Method, params: unknown): CheckedParams<Method> {
  // Missing or null parameters count as an empty object, so a method without required fields can
  // be called without any.
  const result = v.safeParse(paramSchemas[method], params ?? {})
  if (result.success) return result.output
  throw new RpcError(`Invalid params. ${describeIssues(result.issues)}`, rpcErrorCodes.invalidParams)
}

export function dispatch(handlers: RequestHandlers, method: string, params: unknown): unknown {
  if (!isKnown(method)) throw methodNotFound(method)
  return call(handlers, method, params)
}

function call<Method extends RequestMethod>(handlers: RequestHandlers, method: Method, params: unknown): unknown {
  const handler = handlers[method]
  if (!handler) throw methodNotFound(method)
  return handler(checkParams(method, params))
}

/**
 * Only own keys count, so an inherited name such as `toString` is no method.
 */
const isKnown = (method: string): method is RequestMethod => Object.hasOwn(paramSchemas, method)

const methodNotFound = (method: string) => new RpcError(`Method not found: ${method}`, rpcErrorCodes.methodNotFound)
