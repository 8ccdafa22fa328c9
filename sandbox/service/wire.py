"""The wire messages, coded by the schemas of this project and nothing else.

  schemas = Schemas("schemas")
  data = schemas.encode("orva.GetHvbidResponse", {"result": 0, "hvb_id": 900001})
  schemas.decode("orva.GetHvbidResponse", data)["hvb_id"]

A message is a dict by the names of its fields. Constants may be written by name. In a message that
was decoded, a field that is not set reads as its default; `in` tells whether it is set.
"""
import json
import pathlib
import re
import struct

STATEMENT = re.compile(r"""
    ^package\ (?P<package>[\w.]+);
  | (?P<block>message|enum|oneof)\ (?P<name>\w+)\ {
  | (?:(?P<rule>optional|required|repeated)\ )?(?P<type>[\w.]+)\ (?P<field>\w+)\ =\ (?P<number>\d+)
    (?:\ \[default\ =\ (?P<default>[^]]+)\])?;
  | (?P<constant>\w+)\ =\ (?P<value>-?\d+);
  | }""", re.X | re.M)

VARINT, FIXED64, BYTES, FIXED32 = 0, 1, 2, 5
WIRE_TYPES = {"uint32": VARINT, "uint64": VARINT, "int32": VARINT, "int64": VARINT, "bool": VARINT,
              "double": FIXED64, "float": FIXED32, "string": BYTES, "bytes": BYTES}


class WireError(ValueError):
    """Bytes that are no such message, or a message that its schema does not allow."""


class Field:
    def __init__(self, statement):
        self.name, self.type, self.default = statement["field"], statement["type"], statement["default"]
        self.number = int(statement["number"])
        self.required, self.repeated = statement["rule"] == "required", statement["rule"] == "repeated"
        self.constants = None  # of an enumeration
        self.message = None    # the full name of a message

    def resolve(self, scope, messages, enums):
        """Finds out what the type's name means inside `scope`."""
        while self.type not in WIRE_TYPES and not self.message and self.constants is None:
            name = f"{scope}.{self.type}" if scope else self.type
            self.constants, self.message = enums.get(name), name if name in messages else None
            if not scope:
                break
            scope = scope.rpartition(".")[0]
        self.wire_type = (VARINT if self.constants is not None else WIRE_TYPES.get(self.type, BYTES))


class Message(dict):
    def __init__(self, schemas, name):
        super().__init__()
        self._schemas, self._name = schemas, name

    def __missing__(self, field):
        return self._schemas.default(self._name, field)


class Schemas:
    def __init__(self, folder):
        self._messages, self._enums = {}, {}  # by their full names
        for file in pathlib.Path(folder).rglob("*.proto"):
            self._read(file.read_text())
        for name, fields in self._messages.items():
            for field in fields.values():
                field.resolve(name, self._messages, self._enums)

    def _read(self, text):
        scopes = []
        for statement in STATEMENT.finditer(text):
            if statement["package"]:
                scopes = [statement["package"]]
            elif statement["block"] == "oneof":  # its fields are the message's own
                scopes.append(scopes[-1])
            elif statement["block"]:
                scopes.append(f"{scopes[-1]}.{statement['name']}")
                (self._messages if statement["block"] == "message" else self._enums)[scopes[-1]] = {}
            elif statement["field"]:
                self._messages[scopes[-1]][statement["field"]] = Field(statement)
            elif statement["constant"]:
                self._enums[scopes[-1]][statement["constant"]] = int(statement["value"])
            else:
                scopes.pop()

    def fields(self, name):
        if name not in self._messages:
            raise WireError(f"there is no message {name}")
        return self._messages[name]

    def default(self, name, field_name):
        field = self.fields(name)[field_name]
        if field.repeated:
            return []
        if field.message:
            return Message(self, field.message)
        if field.constants:
            return field.constants[field.default or next(iter(field.constants))]
        empty = {"string": "", "bytes": b""}.get(field.type, 0)
        return json.loads(field.default) if field.default else empty

    def encode(self, name, message):
        fields, out = self.fields(name), b""
        if foreign := message.keys() - fields.keys():
            raise WireError(f"{name} has no field {', '.join(sorted(foreign))}")
        for field in fields.values():
            if field.name in message:
                values = message[field.name] if field.repeated else [message[field.name]]
                tag = write_varint(field.number << 3 | field.wire_type)
                out += b"".join(tag + self._encode_value(field, value) for value in values)
            elif field.required:
                raise WireError(f"{name} needs the field {field.name}")
        return out

    def _encode_value(self, field, value):
        if field.wire_type == VARINT:
            return write_varint(field.constants[value] if isinstance(value, str) else int(value))
        if field.wire_type != BYTES:
            return struct.pack("<f" if field.type == "float" else "<d", value)
        if field.message:
            value = self.encode(field.message, value)
        elif isinstance(value, str):
            value = value.encode(errors="surrogateescape")
        return write_varint(len(value)) + value

    def decode(self, name, data):
        fields = {field.number: field for field in self.fields(name).values()}
        message, at = Message(self, name), 0
        while at < len(data):
            tag, at = read_varint(data, at)
            field = fields.get(tag >> 3)
            if field is None or field.wire_type != tag & 7:
                raise WireError(f"{name} has no field {tag >> 3} of wire type {tag & 7}")
            value, at = self._decode_value(field, data, at)
            if field.repeated:
                message.setdefault(field.name, []).append(value)
            else:
                message[field.name] = value
        for field in fields.values():
            if field.required and field.name not in message:
                raise WireError(f"{name} comes without the field {field.name}")
        return message

    def _decode_value(self, field, data, at):
        if field.wire_type == VARINT:
            number, at = read_varint(data, at)
            return number - (1 << 64) if number >> 63 and field.type != "uint64" else number, at
        size = {FIXED32: 4, FIXED64: 8}.get(field.wire_type)
        if size is None:
            size, at = read_varint(data, at)
        end = at + size
        if end > len(data):
            raise WireError(f"the field {field.name} is cut")
        value = data[at:end]
        if field.wire_type != BYTES:
            return struct.unpack("<f" if field.type == "float" else "<d", value)[0], end
        if field.message:
            return self.decode(field.message, value), end
        return value.decode(errors="surrogateescape") if field.type == "string" else value, end


def write_varint(number):
    number &= (1 << 64) - 1
    out = bytearray()
    while number > 127:
        out.append(number & 127 | 128)
        number >>= 7
    out.append(number)
    return bytes(out)


def read_varint(data, at):
    number = 0
    for shift, byte in zip(range(0, 64, 7), data[at:at + 10]):
        number |= (byte & 127) << shift
        at += 1
        if byte < 128:
            return number, at
    raise WireError("a number is cut or too long")
