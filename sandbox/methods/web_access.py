"""Addresses that open a page of the platform for somebody who is signed in already."""
import secrets
import time

from methods import method


@method("Oauth20Service.GetAuthorizedUrl")
def get_authorized_url(request, caller):
    mark = "&" if "?" in request["target_url"] else "?"
    return {"result": 0, "expire_time": int(time.time()) + 300,
            "authorized_url": f"{request['target_url']}{mark}code={secrets.token_hex(8)}&state={request['state']}"}
