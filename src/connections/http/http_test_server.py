#!/usr/bin/python3
"""A web server that says what a test tells it to:  http_test_server.py FOLDER ADDRESS...

/say?TEXT   answers the decoded TEXT, or the body where there is none, and closes the connection
/then?TEXT  answers as below, then says TEXT without being asked, and closes
/trap       answers as below, and breaks the connection when the next request comes
/hang       never answers
/web/server/unix_time  answers 1000000000
else        200, with the request as it came and, in header lines, the address that it came to and the
            connection's number

It serves http and https on one port of all its addresses, which stands in FOLDER/port once it
listens; its certificate is FOLDER/certificate.pem. With --ask-certificate it wants the client's.
It ends with its input.
"""
import itertools, os, socket, ssl, subprocess, sys, threading, urllib.parse

ask_certificate = "--ask-certificate" in sys.argv
connections = itertools.count(1)
folder, *addresses = [a for a in sys.argv[1:] if a != "--ask-certificate"]
certificate, key = folder + "/certificate.pem", folder + "/key.pem"


def read_request(connection):
    request = b""
    while b"\r\n\r\n" not in request:
        request += connection.recv(65536) or sys.exit()
    head, _, body = request.partition(b"\r\n\r\n")
    length = [int(l.split(b":")[1]) for l in head.lower().split(b"\r\n") if l.startswith(b"content-length:")]
    body = bytearray(body)  # grows without being copied
    while len(body) < sum(length):
        body += connection.recv(1 << 20) or sys.exit()
    return head + b"\r\n\r\n" + body


def answer(connection, number, request):
    """Whether the connection stays open."""
    path, _, query = request.split(b" ", 2)[1].partition(b"?")
    if path.endswith(b"/hang"):
        connection.recv(1)
    elif path.endswith(b"/web/server/unix_time"):
        connection.sendall(b"HTTP/1.1 200 OK\r\n\r\n1000000000")
    elif path.endswith(b"/say"):
        connection.sendall(urllib.parse.unquote_to_bytes(query) or request.partition(b"\r\n\r\n")[2])
    else:
        address = connection.getsockname()[0]
        head = "HTTP/1.1 200 OK\r\nContent-Length: %d\r\nX-Address: %s\r\nX-Connection: %d\r\n\r\n"
        connection.sendall((head % (len(request), address, number)).encode() + request)
        if path.endswith(b"/then"):
            connection.sendall(urllib.parse.unquote_to_bytes(query))
        elif path.endswith(b"/trap"):
            connection.recv(1)
        else:
            return True
    return False


def serve(connection, number):
    connection.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
    if connection.recv(1, socket.MSG_PEEK) == b"\x16":
        connection = tls.wrap_socket(connection, server_side=True)
    while answer(connection, number, read_request(connection)):
        pass
    if isinstance(connection, ssl.SSLSocket):
        connection.unwrap()
    connection.close()


def accept(listener):
    while True:
        threading.Thread(target=serve, args=(listener.accept()[0], next(connections)), daemon=True).start()


def listen():
    while True:
        listeners = [socket.create_server((addresses[0], 0))]
        port = listeners[0].getsockname()[1]
        try:
            return port, listeners + [socket.create_server((a, port)) for a in addresses[1:]]
        except OSError:  # somebody else has the port on another address
            pass


subprocess.run(["openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-nodes",
                "-subj", "/CN=test", "-addext", "subjectAltName=DNS:localhost,DNS:orva.test",
                "-out", certificate, "-keyout", key], check=True, stderr=subprocess.DEVNULL)
tls = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
tls.load_cert_chain(certificate, key)
if ask_certificate:
    tls.load_verify_locations(certificate)
    tls.verify_mode = ssl.CERT_REQUIRED
threading.excepthook = lambda _: None  # a client that goes away
port, listeners = listen()
for listener in listeners:
    threading.Thread(target=accept, args=(listener,), daemon=True).start()
with open(folder + "/port.new", "w") as file:
    file.write(str(port))
os.rename(folder + "/port.new", folder + "/port")
sys.stdin.read()
