/** Files of this folder as text, for the documents that the panels show. */
declare module "*.css?raw" {
  const text: string;
  export default text;
}
declare module "*.html?raw" {
  const text: string;
  export default text;
}
/** A page's module with all that it imports, as one plain script. */
declare module "*.ts?script" {
  const text: string;
  export default text;
}
