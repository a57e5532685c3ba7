/** The package has no types of its own. */
declare module "http_ece" {
  const ece: {
    decrypt(body: Buffer, keys: { privateKey: import("node:crypto").ECDH; authSecret: string }): Buffer;
  };
  export default ece;
}
