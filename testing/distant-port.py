"""
A port of a distant machine: whoever connects gets no answer at first, and must still be there after a second. Prints its
number, and then whether they were.
"""

import socket
import time

server = socket.create_server(("127.0.0.2", 0), backlog=0)
port = server.getsockname()[1]
# The system lets nobody else in while this one waits.
first = socket.create_connection(("127.0.0.2", port))
print(port, flush=True)


def is_somebody_knocking():
    with open("/proc/net/tcp") as connections:
        return any(f" 0200007F:{port:04X} 02 " in line for line in connections)


while not is_somebody_knocking():
    time.sleep(0.01)
time.sleep(0.4)
server.accept()
server.settimeout(10)
try:
    server.accept()
    print("reached", flush=True)
except TimeoutError:
    print("given up", flush=True)
