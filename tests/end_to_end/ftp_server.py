"""An FTP server for a test."""
import logging
import socket
import threading
import time

from pyftpdlib.authorizers import DummyAuthorizer
from pyftpdlib.handlers import DTPHandler, FTPHandler
from pyftpdlib.servers import FTPServer as Server

logging.getLogger("pyftpdlib").addHandler(logging.NullHandler())


class FTPServer:
    """Offers a directory on 127.0.0.1.

    handler.timeout   seconds after which a silent client is disconnected
    stalls            asked with the bytes of a file that were sent: is the server busy with other things?
    portion           bytes that are sent at a time
    """

    def __init__(self, directory, stalls=lambda sent: False, portion=256):
        class Transfer(DTPHandler):
            ac_out_buffer_size = portion

            def send(self, data):
                while stalls(self.tot_bytes_sent):
                    time.sleep(0.02)
                self.socket.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
                return super().send(data)

        class Handler(FTPHandler):
            authorizer = DummyAuthorizer()
            dtp_handler = Transfer
            auth_failed_timeout = 0
            use_sendfile = False

        Handler.authorizer.add_user("engraving", "engraving", directory)
        self.handler = Handler
        self.server = Server(("127.0.0.1", 21), Handler)
        self.thread = threading.Thread(target=self.run)
        self.ended = False

    def run(self):
        while not self.ended:
            self.server.ioloop.loop(0.05, blocking=False)
        self.server.close_all()

    def __enter__(self):
        self.thread.start()
        return self

    def __exit__(self, *_):
        self.ended = True
        self.thread.join()
