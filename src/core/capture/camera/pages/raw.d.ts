/** A file of this folder as text: scripts that run in a hidden page, not here. */
declare module "*.js?raw" {
  const source: string;
  export default source;
}
