"""Sockets that take http and https alike, under a certificate authority made for one run."""
import asyncio
import datetime
import ipaddress
import socket
import ssl

from cryptography import x509
from cryptography.hazmat.primitives import hashes, serialization
from cryptography.hazmat.primitives.asymmetric import ec
from cryptography.x509.oid import NameOID

TLS_HELLO = b"\x16"

# All names by which tests address the platform. libcurl resolves both to this machine.
NAMES = [x509.DNSName(name) for name in ("localhost", "platform.localhost")]
NAMES += [x509.IPAddress(ipaddress.ip_address(f"127.0.0.{last}")) for last in range(1, 100)]


def make_certificate(subject, extensions, issuer=None, issuer_key=None):
    """A certificate with its key. Without an issuer it signs itself."""
    key = ec.generate_private_key(ec.SECP256R1())
    name = x509.Name([x509.NameAttribute(NameOID.COMMON_NAME, subject)])
    now = datetime.datetime.utcnow()
    builder = (x509.CertificateBuilder()
               .subject_name(name).issuer_name(issuer.subject if issuer else name)
               .public_key(key.public_key()).serial_number(x509.random_serial_number())
               .not_valid_before(now - datetime.timedelta(days=1))
               .not_valid_after(now + datetime.timedelta(days=30)))
    for extension, critical in extensions:
        builder = builder.add_extension(extension, critical)
    return builder.sign(issuer_key or key, hashes.SHA256()), key


def make_tls(folder):
    """Answers the servers' TLS context and the file of the authority that vouches for them."""
    authority, authority_key = make_certificate(
        "Sandbox authority", [(x509.BasicConstraints(ca=True, path_length=0), True)])
    certificate, key = make_certificate(
        "Sandbox platform", [(x509.SubjectAlternativeName(NAMES), False)], authority, authority_key)

    pem = serialization.Encoding.PEM
    ca_file, server_file = folder / "ca.pem", folder / "server.pem"
    ca_file.write_bytes(authority.public_bytes(pem))
    server_file.write_bytes(certificate.public_bytes(pem) + key.private_bytes(
        pem, serialization.PrivateFormat.PKCS8, serialization.NoEncryption()))
    tls = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
    tls.load_cert_chain(server_file)
    return tls, ca_file


def open_port(addresses, port):
    """Sockets on one port of all addresses; for port 0 on one that is free on each of them."""
    while True:
        sockets = [socket.create_server((addresses[0], port), backlog=128)]
        chosen = sockets[0].getsockname()[1]
        try:
            return sockets + [socket.create_server((address, chosen), backlog=128)
                              for address in addresses[1:]]
        except OSError:
            if port:
                raise


async def readable(connection):
    loop, done = asyncio.get_running_loop(), asyncio.Event()
    loop.add_reader(connection, done.set)
    await done.wait()
    loop.remove_reader(connection)


async def serve_connection(connection, server, tls):
    """The first byte tells which of the two the client speaks."""
    try:
        connection.setblocking(False)
        await readable(connection)
        secure = connection.recv(1, socket.MSG_PEEK) == TLS_HELLO
        await asyncio.get_running_loop().connect_accepted_socket(
            server, connection, ssl=tls if secure else None)
    except OSError:  # the client went away, or does not trust the authority
        connection.close()


async def serve(listener, server, tls):
    """`server` makes the protocol of each connection."""
    listener.setblocking(False)
    tasks = set()
    while True:
        connection, _ = await asyncio.get_running_loop().sock_accept(listener)
        task = asyncio.create_task(serve_connection(connection, server, tls))
        tasks.add(task)
        task.add_done_callback(tasks.discard)
