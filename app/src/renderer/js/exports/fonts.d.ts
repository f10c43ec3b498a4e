/** The build puts a font into the script as a data address. */
declare module '*.woff2' {
  const address: string;
  export default address;
}
