"""An SFTP server with asyncssh's own handling of files. Lets anybody in. Arguments: port, host key."""

import asyncio
import sys

import asyncssh


class OpenToAll(asyncssh.SSHServer):
    def begin_auth(self, username):
        return False


async def serve(port, host_key):
    await asyncssh.listen(
        "127.0.0.1", port, server_host_keys=[host_key], server_factory=OpenToAll, sftp_factory=True
    )
    print("ready", file=sys.stderr, flush=True)
    await asyncio.Event().wait()


asyncio.run(serve(int(sys.argv[1]), sys.argv[2]))
