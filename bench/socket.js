'use strict';

// 1 GB in each direction in packets of 64 KB, through Socket and through the host's own net, with the same peer in another
// process. A ratio above 1 means that we are faster.

const { spawn } = require('node:child_process');
const net = require('node:net');
const { once } = require('node:events');
const { Socket } = require('..');

const packet = 65536, packets = 16384, total = packet * packets;

// A caller says in one byte what it wants: "g", to be given all, or "t", to have it taken and then be told so.
if (process.argv[2] === 'peer') {
  process.on('disconnect', () => process.exit());  // also when the measurement fails or crashes
  const data = Buffer.alloc(packet, 7);
  net.createServer({ noDelay: true }, (socket) => {
    let wanted, taken = 0;
    socket.on('data', (bytes) => {
      if (!wanted) {
        wanted = bytes.toString('latin1', 0, 1);
        taken = -1;
        let left = packets;
        const give = () => {
          while (left-- > 0) if (!socket.write(data)) return socket.once('drain', give);
        };
        if (wanted === 'g') give();
      }
      taken += bytes.length;
      if (taken === total) socket.write('.');
    });
  }).listen(0, '127.0.0.1', function () { process.send(this.address().port); });
  return;
}

const host = {
  async receive(port) {
    const socket = net.connect(port, '127.0.0.1');
    socket.write('g');
    let count = 0;
    await new Promise((done) => socket.on('data', (bytes) => (count += bytes.length) === total && done()));
    socket.destroy();
  },
  async send(port) {
    const socket = net.connect(port, '127.0.0.1'), data = Buffer.alloc(packet, 7);
    socket.write('t');
    for (let i = 0; i < packets; i++) if (!socket.write(data)) await once(socket, 'drain');
    await once(socket, 'data');
    socket.destroy();
  },
};
const must = (socket, result) => {
  if (!result) throw new Error(socket.LastErrorText);
  return result;
};
const connect = (port) => {
  const socket = Object.assign(new Socket(), { ReceivePacketSize: packet });
  must(socket, socket.Connect('127.0.0.1', port, false, 5000));
  return socket;
};
const ours = {
  receive(port) {
    const socket = connect(port);
    must(socket, socket.SendString('g'));
    for (let count = 0; count < total;) count += must(socket, socket.ReceiveBytes().length);
  },
  send(port) {
    const socket = connect(port), data = Buffer.alloc(packet, 7);
    must(socket, socket.SendString('t'));
    for (let i = 0; i < packets; i++) must(socket, socket.SendBytes(data));
    must(socket, socket.ReceiveByte(true));
  },
};

(async () => {
  const peer = spawn(process.execPath, [__filename, 'peer'], { stdio: ['ignore', 'inherit', 'inherit', 'ipc'] });
  const [port] = await once(peer, 'message');
  for (const direction of ['receive', 'send']) {
    const best = { ours: Infinity, host: Infinity };
    for (let run = 0; run < 12; run++)
      for (const [name, side] of Object.entries({ ours, host })) {
        const start = performance.now();
        await side[direction](port);
        best[name] = Math.min(best[name], performance.now() - start);
      }
    console.log(`${direction.padEnd(8)}${(total / 1e3 / best.ours).toFixed().padStart(6)} MB/s, ` +
      `ratio ${(best.host / best.ours).toFixed(2)}`);
  }
  peer.kill();
})();
