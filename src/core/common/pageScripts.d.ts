/** A script as text: it runs in a hidden page, not here. */
declare module "*.js?raw" {
  const source: string;
  export default source;
}
