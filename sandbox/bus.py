#!/usr/bin/python3
"""One end of a bus channel. Lines on standard input are sent, what arrives is written to standard
output; with --echo it is sent back instead, until the package "bye".

  sandbox/bus.py 10.0.0.2 10.0.0.1 4242

docs/bus.md describes the memory and the packages.
"""
import argparse
import fcntl
import functools
import mmap
import operator
import os
import pathlib
import struct
import sys
import threading
import time

from sockets import own_folder

RESERVED, DATA_START = 1024, 544
HEAD_SIZE, LARGEST_UNMARKED_END = 52, 48
FILLER_FLAG, DROPPED_FLAGS, DROPPED_MORE_FLAGS = 0x10, 0xA0, 8
SIZE, HEAD, TAIL, NUMBER = range(4)  # the numbers at the beginning of a queue's record


class Full(Exception):
    """The queue is full: the other end has to read first."""


class Damaged(Exception):
    """The queue is damaged. Its packages are lost, since their beginnings are unknown."""


def try_lock(file, kind):
    try:
        fcntl.flock(file, kind | fcntl.LOCK_NB)
        return True
    except BlockingIOError:
        return False


def has_name(file, path):
    try:
        return os.path.samestat(os.fstat(file), os.stat(path))
    except FileNotFoundError:
        return False


def remove_unused(path):
    try:
        file = os.open(path, os.O_RDWR | os.O_NOFOLLOW)
    except FileNotFoundError:
        return
    if try_lock(file, fcntl.LOCK_EX) and has_name(file, path):
        os.unlink(path)
    os.close(file)


def join(path):
    """Opens an existing file and takes its lock. Answers the descriptor."""
    file = os.open(path, os.O_RDWR | os.O_NOFOLLOW)
    if try_lock(file, fcntl.LOCK_SH) and os.fstat(file).st_size > 0 and has_name(file, path):
        return file
    os.close(file)
    return None


def make(path, content):
    beside = f"{path}.{os.getpid()}"
    file = os.open(beside, os.O_RDWR | os.O_CREAT | os.O_EXCL, 0o600)
    try:
        os.write(file, content)
        try_lock(file, fcntl.LOCK_SH)
        os.link(beside, path)
        return file
    except FileExistsError:
        os.close(file)
        return None
    finally:
        os.unlink(beside)


def hold(path, content):
    end = time.monotonic() + 2
    while time.monotonic() < end:
        try:
            file = join(path)
        except FileNotFoundError:
            file = make(path, content)
        if file is not None:
            return file
        time.sleep(0.001)
    raise TimeoutError(f"{path} is locked")


def address(text):
    return struct.unpack("<i", bytes(map(int, text.split("."))))[0]


def check_sum(head):
    """The check sum over a head; 0 when the head contains its right check sum."""
    first, *others = struct.unpack(">10H", head[:20])
    return functools.reduce(operator.xor, others, first >> 8 | (first & 0xFF) << 8)


def with_check_sum(head):
    return head[:2] + struct.pack(">H", check_sum(head)) + head[4:]


FILLER = with_check_sum(struct.pack(">BB18xB27x", 2, 48, FILLER_FLAG))


class Queue:
    def __init__(self, memory, record, data, size):
        # A view of numbers reads and writes each of them at once; "struct" does it byte by byte.
        self.record = memoryview(memory)[record:record + 16].cast("I")
        self.data, self.size = data, size


class BusEnd:
    def __init__(self, local, remote, key, send_size=262_144, receive_size=262_144):
        self.local, self.remote = address(local), address(remote)
        os.makedirs(self.folder(), 0o700, exist_ok=True)
        self.path = f"{self.folder()}/mlane_{key}"

        is_first = self.local < self.remote
        sizes = (receive_size, send_size) if is_first else (send_size, receive_size)
        remove_unused(self.path)
        self.file = hold(self.path, self.new_memory(sizes))
        self.memory = mmap.mmap(self.file, 0)
        queues = [Queue(self.memory, 8 + 256 * i, DATA_START + sum(sizes[:i]), sizes[i] - RESERVED)
                  for i in (0, 1)]
        if any(queue.record[SIZE] != queue.size for queue in queues):
            raise ValueError("the other end has other sizes")
        self.receiving, self.sending = queues if is_first else reversed(queues)

    @staticmethod
    def folder():
        return pathlib.Path(os.environ.get("SystemRoot") or own_folder("/tmp"))

    def new_memory(self, sizes):
        head = struct.pack("<2i", *sorted((self.local, self.remote)))
        for size in sizes:
            head += struct.pack("<I24xI16xIq196x", size - RESERVED, RESERVED, 0xFFFFFFFF,
                                int(time.time()))
        head += struct.pack("<5I4x", 3, 0, 0x4D4C4E45, 2, 0)
        return head + bytes(sum(sizes))

    def send(self, body):
        queue = self.sending
        head, tail = queue.record[HEAD], queue.record[TAIL]
        length = ((HEAD_SIZE + len(body)) // 8 + 1) * 8
        if (head - tail - 1) % queue.size < length:
            raise Full
        if queue.size - tail < length:
            if queue.size - tail > LARGEST_UNMARKED_END:
                start = queue.data + tail
                self.memory[start:start + len(FILLER)] = FILLER
            tail = 0
            queue.record[TAIL] = tail
            if head - 1 < length:
                raise Full
        number = queue.record[NUMBER]
        package = with_check_sum(struct.pack(
            ">BBHIiiIBBIBBi20x", 2, HEAD_SIZE, 0, len(body), self.remote, self.local, number,
            1, 0, 0, 1, 0, self.local)) + body
        start = queue.data + tail
        self.memory[start:start + len(package)] = package
        queue.record[NUMBER] = (number + 1) & 0xFFFFFFFF
        queue.record[TAIL] = (tail + length) % queue.size

    def receive(self):
        """The next body, or None."""
        queue = self.receiving
        while (head := queue.record[HEAD]) != (tail := queue.record[TAIL]):
            start = queue.data + head
            if queue.size - head <= LARGEST_UNMARKED_END or self.memory[start + 20] == FILLER_FLAG:
                queue.record[HEAD] = 0 if head > tail else tail
                continue
            room = (tail if head < tail else queue.size) - head
            package = self.memory[start:start + room]
            head_size, body_size, flags = struct.unpack_from(">xB2xI12xB", package)
            length = ((head_size + body_size) // 8 + 1) * 8
            if length > room or check_sum(package):
                queue.record[HEAD] = tail
                raise Damaged
            queue.record[HEAD] = (head + length) % queue.size
            more_flags = package[head_size - 1]
            if not flags & DROPPED_FLAGS and not more_flags & DROPPED_MORE_FLAGS:
                return package[head_size:head_size + body_size]
        return None

    def close(self):
        self.receiving.record.release()
        self.sending.record.release()
        self.memory.close()
        os.close(self.file)
        remove_unused(self.path)


def echo(end):
    while (body := end.receive()) != b"bye":
        while body is not None:
            try:
                end.send(body)
                break
            except Full:
                time.sleep(0)


def print_received(end):
    while True:
        if (body := end.receive()) is None:
            time.sleep(0.01)
        else:
            print(body.decode(errors="replace"), flush=True)


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("local", help="address of this end")
    parser.add_argument("remote", help="address of the other end")
    parser.add_argument("key", type=int, help="number of the channel")
    parser.add_argument("--size", type=int, default=262_144, help="of each queue")
    parser.add_argument("--echo", action="store_true")
    options = parser.parse_args()
    end = BusEnd(options.local, options.remote, options.key, options.size, options.size)
    if options.echo:
        echo(end)
    else:
        threading.Thread(target=print_received, args=(end,), daemon=True).start()
        for line in sys.stdin:
            end.send(line.rstrip("\n").encode())
    end.close()


if __name__ == "__main__":
    main()
