"""The packages that the platform sends to its overlay: 11,656 bytes, little-endian, without gaps.

  name, fields = decode(package)
"""
import struct

SIZE, HEAD = 11_656, "<7I"  # 0, the command, 0, 0, the size, 0, the sender's clock in milliseconds

BODIES = {  # by command: the name, and in their order the fields. A number in front is a text's size
    30001: ("dialog", "Q:game_id I:is_show I:cross_type I:param_size I:param"),
    30003: ("create_browser", "Q:game_id I:browser_id I:width I:height 2048s:url I:window_type I:has_back_button "
                              "I:has_refresh_button"),
    30004: ("navigate", "Q:game_id I:browser_id 2048s:url"),
    30005: ("close_browser", "Q:game_id I:browser_id"),
    30006: ("source_state", "Q:game_id I:source_state 2048s:source_param"),
    30007: ("achievement", "Q:game_id 2048s:achievement_json"),
    30009: ("show_notice", "Q:game_id I:window_id I:event_tag I:position I:window_type I:width I:height I:countdown "
                           "I:duration I:has_close_button I:confirm_closes I:cancel_closes 64s:title 1024s:desc "
                           "2048s:icon_url 64s:confirm_button 64s:cancel_button"),
    30010: ("close_notice", "Q:game_id I:window_id I:event_tag I:window_type"),
    30011: ("notice_position", "Q:game_id I:window I:position I:horizontal_inset I:vertical_inset"),
    30018: ("text_window", "Q:game_id I:is_show I:is_password 2048s:original_text 2048s:tips_text Q:state_game_id "
                           "I:language_id I:state I:is_mini_window I:left I:top I:text_language"),
    30019: ("language_changed", "Q:game_id I:language_id I:result Q:state_game_id I:state_language_id I:state"),
    30020: ("language_state", "Q:game_id I:language_id I:state"),
    30021: ("candidates", "Q:game_id I:language_id 11616s:json"),
    30022: ("chosen_text", "Q:game_id I:language_id 11616s:text"),
    30023: ("enable_input", "Q:game_id Q:orva_id I:is_enabled I:language_id"),
    30024: ("candidates_position", "Q:game_id Q:orva_id I:left I:top"),
    30027: ("upload_tips", "Q:game_id Q:orva_id Q:sw_id")}


def text(field):
    """The text before the first zero byte. All bytes behind it must be zero as well."""
    value, _, rest = field.partition(b"\0")
    if len(value) == len(field) or rest.strip(b"\0"):
        raise ValueError("a text has no end")
    return value.decode(errors="replace")


def decode(package):
    if len(package) != SIZE:
        raise ValueError(f"a package of {len(package)} bytes")
    head = struct.unpack_from(HEAD, package)
    if head != (0, head[1], 0, 0, SIZE, 0, head[6]) or head[1] not in BODIES:
        raise ValueError(f"a package that begins with {head}")
    name, fields = BODIES[head[1]]
    codes, names = zip(*(field.split(":") for field in fields.split()))
    body = struct.Struct("<" + "".join(codes))
    if package[struct.calcsize(HEAD) + body.size:].strip(b"\0"):
        raise ValueError(f"{name}: something stands behind the last field")
    values = body.unpack_from(package, struct.calcsize(HEAD))
    return name, {key: text(value) if isinstance(value, bytes) else value for key, value in zip(names, values)}
