// npm run package: the present version as an archive that is an installation wherever it is unpacked.

import { makePackage, presentVersion } from './package/make-package.mjs'

console.log(await makePackage(presentVersion))
