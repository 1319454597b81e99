export { resolveMediaBinaries } from "./binaries.ts";
export { PermissionService } from "./permissions.ts";
