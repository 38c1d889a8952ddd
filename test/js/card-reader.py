"""A card reader of its own for a test: pcscd with a virtual reader, and a card that answers with what it was sent.

Usage: card-reader.py FOLDER ATR [MODULE]. With a module, its class Card answers instead. Clients find it by the socket FOLDER/socket.
Lines on standard input put the card in or take it out; the end of the input ends everything.
"""
import importlib
import os
import socket
import struct
import sys
import threading

folder, atr = sys.argv[1], bytes.fromhex(sys.argv[2])


class Echo:
    def answer(self, message):
        return message + b'\x90\x00'


Card = importlib.import_module(sys.argv[3]).Card if len(sys.argv) > 3 else Echo


def free_ports():
    while True:
        with socket.socket() as first, socket.socket() as second:
            first.bind(('127.0.0.1', 0))
            port = first.getsockname()[1]
            try:
                second.bind(('127.0.0.1', port + 1))
                return port
            except (OSError, OverflowError):
                pass


def become_pcscd():
    listener = socket.socket(socket.AF_UNIX)
    listener.bind(folder + '/socket')
    listener.listen()
    if listener.fileno() == 3:
        os.set_inheritable(3, True)
    else:
        os.dup2(listener.fileno(), 3, inheritable=True)
    os.environ.update(LISTEN_FDS='1', LISTEN_PID=str(os.getpid()))
    os.execvp('pcscd', ['pcscd', '--foreground', '-c', folder + '/readers'])


port = free_ports()
os.makedirs(folder + '/readers')
with open(folder + '/readers/test', 'w') as file:
    file.write(f'FRIENDLYNAME "Test"\nDEVICENAME /dev/null:0x{port:X}\n'
               f'LIBPATH /usr/lib/pcsc/drivers/serial/libifdvpcd.so\nCHANNELID 0x{port:X}\n')
service = os.fork()
if not service:
    become_pcscd()


def serve(card):
    def read(count):
        data = b''
        while len(data) < count:
            part = card.recv(count - len(data))
            if not part:
                raise OSError
            data += part
        return data
    chip = Card()
    try:
        while True:
            message = read(struct.unpack('>H', read(2))[0])
            if len(message) > 1:
                answer = chip.answer(message)
            elif message == b'\x04':
                answer = atr
            else:  # power and reset
                chip = Card()
                continue
            card.sendall(struct.pack('>H', len(answer)) + answer)
    except OSError:
        pass


card = None
try:
    for line in sys.stdin:
        if line.strip() == 'in':
            while True:
                try:
                    card = socket.create_connection(('127.0.0.1', port))
                    break
                except OSError:
                    if os.waitpid(service, os.WNOHANG)[0]:
                        sys.exit('pcscd has ended')
            threading.Thread(target=serve, args=(card,), daemon=True).start()
        elif card:
            card.shutdown(socket.SHUT_RDWR)
            card.close()
        print(line.strip(), flush=True)
finally:
    os.kill(service, 15)
    os.waitpid(service, 0)
