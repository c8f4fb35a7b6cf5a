"""
An SFTP server with the habits of small ones: it lists links as what they lead to, REALPATH resolves none of them,
READLINK answers for any file, and RENAME replaces what has the new name. Lets anybody in. Arguments: port, host key.
"""

import os
import socket
import sys
import threading

import paramiko
from paramiko import SFTPAttributes, SFTPHandle, SFTPServer


def answering(work):
    """Turns a system's error into the status that stands for it."""

    def answer(*args):
        try:
            result = work(*args)
            return paramiko.SFTP_OK if result is None else result
        except OSError as error:
            return SFTPServer.convert_errno(error.errno)

    return answer


class Files(paramiko.SFTPServerInterface):
    @answering
    def list_folder(self, path):
        entries = []
        for name in os.listdir(path):
            entry = os.path.join(path, name)
            leads_somewhere = os.path.exists(entry)
            entries.append(SFTPAttributes.from_stat((os.stat if leads_somewhere else os.lstat)(entry), name))
        return entries

    @answering
    def stat(self, path):
        return SFTPAttributes.from_stat(os.stat(path))

    @answering
    def lstat(self, path):
        return SFTPAttributes.from_stat(os.lstat(path))

    @answering
    def open(self, path, flags, attr):
        mode = 0o666 if attr.st_mode is None else attr.st_mode
        handle = SFTPHandle(flags)
        handle.readfile = handle.writefile = os.fdopen(
            os.open(path, flags, mode), "rb" if flags & 3 == os.O_RDONLY else "wb"
        )
        return handle

    @answering
    def remove(self, path):
        os.remove(path)

    @answering
    def rename(self, old_path, new_path):
        os.rename(old_path, new_path)

    @answering
    def mkdir(self, path, attr):
        os.mkdir(path)
        SFTPServer.set_file_attr(path, attr)

    @answering
    def rmdir(self, path):
        os.rmdir(path)

    @answering
    def chattr(self, path, attr):
        SFTPServer.set_file_attr(path, attr)

    @answering
    def symlink(self, path, target_path):
        os.symlink(target_path, path)

    @answering
    def readlink(self, path):
        return os.readlink(path) if os.path.islink(path) else os.path.basename(path)


class OpenToAll(paramiko.ServerInterface):
    def get_allowed_auths(self, username):
        return "password"

    def check_auth_password(self, username, password):
        return paramiko.AUTH_SUCCESSFUL

    def check_channel_request(self, kind, channel_id):
        return paramiko.OPEN_SUCCEEDED


def serve(connection, host_key):
    transport = paramiko.Transport(connection)
    transport.add_server_key(host_key)
    transport.set_subsystem_handler("sftp", SFTPServer, Files)
    transport.start_server(server=OpenToAll())


def main(port, host_key_file):
    host_key = paramiko.ECDSAKey(filename=host_key_file)
    listener = socket.create_server(("127.0.0.1", port))
    print("ready", file=sys.stderr, flush=True)
    while True:
        connection, _ = listener.accept()
        connection.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        threading.Thread(target=serve, args=(connection, host_key), daemon=True).start()


main(int(sys.argv[1]), sys.argv[2])
