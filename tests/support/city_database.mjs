// Writes a small database in the format of MaxMind, from which the server learns where an address lies.

const extended = { array: 4, uint64: 2 };
function field(type, size, bytes = Buffer.alloc(0)) {
  const high = size < 29 ? size : 29;
  const more = size < 29 ? [] : [size - 29];
  const head = typeof type === "string" ? [high, extended[type]] : [(type << 5) | high];
  return Buffer.concat([Buffer.from([...head, ...more]), bytes]);
}
const number = (type, size, value) => {
  const bytes = Buffer.alloc(8);
  bytes.writeBigUInt64BE(BigInt(value));
  return field(type, size, bytes.subarray(8 - size));
};
function encode(value) {
  if (Buffer.isBuffer(value)) return value;
  if (typeof value === "string") return field(2, Buffer.byteLength(value), Buffer.from(value));
  if (Array.isArray(value)) return field("array", value.length, Buffer.concat(value.map(encode)));
  return field(7, Object.keys(value).length, Buffer.concat(Object.entries(value).flat().map(encode)));
}

// `places` are { network: "81.0.0.0/8", country: "DE", city: "Berlin" }.
export function cityDatabase(places) {
  const nodes = [[]];
  const records = [];
  let size = 0;
  for (const { network, country, city } of places) {
    const [address, length] = network.split("/");
    const bits = address
      .split(".")
      .map((part) => Number(part).toString(2).padStart(8, "0"))
      .join("")
      .slice(0, Number(length));
    let at = 0;
    for (const bit of bits.slice(0, -1)) at = nodes[at][bit] ??= nodes.push([]) - 1;
    nodes[at][bits.at(-1)] = { record: size };
    records.push(encode({ country: { iso_code: country }, ...(city && { city: { names: { en: city } } }) }));
    size += records.at(-1).length;
  }
  const tree = nodes.flatMap((node) =>
    [0, 1].map((bit) => {
      const to = node[bit];
      const value = to?.record === undefined ? (to ?? nodes.length) : nodes.length + 16 + to.record;
      return Buffer.from([value >> 16, value >> 8, value]);
    }),
  );
  const metadata = {
    node_count: number(6, 4, nodes.length),
    record_size: number(5, 2, 24),
    ip_version: number(5, 2, 4),
    database_type: "GeoLite2-City",
    languages: ["en"],
    binary_format_major_version: number(5, 2, 2),
    binary_format_minor_version: number(5, 2, 0),
    build_epoch: number("uint64", 8, 1),
    description: { en: "A few places" },
  };
  const marker = Buffer.from("\xab\xcd\xefMaxMind.com", "latin1");
  return Buffer.concat([...tree, Buffer.alloc(16), ...records, marker, encode(metadata)]);
}
