export {
  type BinaryResolution,
  type MediaBinaries,
  resolveBinary,
  resolveMediaBinaries,
} from "./binaries.ts";
export { PermissionService } from "./permissions.ts";
