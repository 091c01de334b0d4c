/** The address of the box-drawing font, which is made when Tarvik is built. */
declare module 'virtual:box-font' {
  const address: string;
  export default address;
}
