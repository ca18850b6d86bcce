// The messages of Feishu's event connection: protobuf, in which each field has a number.
const numbers = { 1: "SeqID", 2: "LogID", 3: "service", 4: "method" };
const texts = { 6: "payloadEncoding", 7: "payloadType", 8: "payload", 9: "LogIDNew" };

const varint = (number) => {
  const bytes = [];
  for (let rest = BigInt(number); bytes.push(Number(rest & 127n) | (rest > 127n ? 128 : 0)), rest > 127n; rest >>= 7n);
  return Buffer.from(bytes);
};
const field = (number, bytes) => [varint((number << 3) | 2), varint(bytes.length), bytes];

// `headers` is an object here.
export function encode({ headers = {}, ...frame }) {
  const parts = Object.entries(numbers).flatMap(([number, key]) => [varint(number << 3), varint(frame[key] ?? 0)]);
  for (const [key, value] of Object.entries(headers))
    parts.push(...field(5, Buffer.concat([...field(1, Buffer.from(key)), ...field(2, Buffer.from(String(value)))])));
  for (const [number, key] of Object.entries(texts))
    if (frame[key] !== undefined) parts.push(...field(Number(number), Buffer.from(frame[key])));
  return Buffer.concat(parts);
}

function* fieldsOf(bytes) {
  let at = 0;
  const number = () => {
    let value = 0n;
    for (let shift = 0n; ; shift += 7n) {
      if (at >= bytes.length) throw new Error("the message ends too early");
      value |= BigInt(bytes[at] & 127) << shift;
      if (bytes[at++] < 128) return Number(value);
    }
  };
  while (at < bytes.length) {
    const key = number();
    const value = number();
    if ((key & 7) === 0) yield [key >> 3, value];
    else if ((key & 7) === 2 && at + value <= bytes.length) yield [key >> 3, bytes.subarray(at, (at += value))];
    else throw new Error(`a field that Feishu doesn't know: ${key}`);
  }
}

export function decode(bytes) {
  const frame = { headers: {} };
  for (const [number, value] of fieldsOf(bytes))
    if (number === 5) {
      const { 1: key, 2: text } = Object.fromEntries(fieldsOf(value));
      frame.headers[key.toString()] = text.toString();
    } else frame[numbers[number] ?? texts[number]] = value;
  for (const key of Object.values(numbers)) if (frame[key] === undefined) throw new Error(`${key} is missing`);
  return frame;
}
