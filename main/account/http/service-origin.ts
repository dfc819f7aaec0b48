import { isPackaged, type ServiceEnvironment, serviceEnvironment } from '../../../common/build.ts'

/** The build's services, unless an unpackaged run names others. A shipped application never listens to that. */
export function resolveServiceEnvironment(variables: NodeJS.ProcessEnv, packaged = isPackaged): ServiceEnvironment {
  return withTestOrigin(serviceEnvironment, variables, packaged)
}

export function withTestOrigin(
  built: ServiceEnvironment,
  variables: NodeJS.ProcessEnv,
  packaged = isPackaged,
): ServiceEnvironment {
  const testOrigin = packaged ? undefined : variables.VRD_TEST_SERVICE_ORIGIN
  return testOrigin ? { ...built, origin: new URL(testOrigin).origin } : built
}

/** Where early versions reached the same host, without TLS. */
export function legacyOrigin(origin: string): string {
  return origin.replace(/^https:/, 'http:')
}
