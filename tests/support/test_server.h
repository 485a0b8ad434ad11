// A web server on this machine
#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <thread>

#include <arpa/inet.h>
#include <linux/sockios.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <QString>

#include <gtest/gtest.h>

namespace pixolan {

// Gives fixed replies to the paths of requests, one connection after the other. A reply without a head is a
// file: each connection returns a third of it, from where the request begins.
class TServer {
public:
    // The socket listens before the thread starts, so a client can connect as soon as the
    // constructor returns, even if accept hasn't been called yet.
    TServer(std::initializer_list<std::pair<const QByteArray, QByteArray>> replies) : fReplies(replies) {
        // Requests to this server must not go through a proxy that the environment names. The
        // setting is for the whole process and stays after the server is gone.
        qputenv("no_proxy", "*");
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t length = sizeof address;
        EXPECT_EQ(bind(fSocket, reinterpret_cast<sockaddr*>(&address), length), 0);
        EXPECT_EQ(listen(fSocket, 5), 0);
        // The port was left at 0, so bind has picked a free one, and only the socket knows which.
        // Several servers can thus run at once.
        getsockname(fSocket, reinterpret_cast<sockaddr*>(&address), &length);
        fPort = ntohs(address.sin_port);
        fThread = std::thread([this] { Serve(); });
    }
    ~TServer() {
        // The order matters. Serve would wait forever in its silent loop if the flag stayed set,
        // and the shutdown makes the blocked accept fail, which ends its outer loop. The
        // descriptor is closed after the join, so that the thread can't use a number that has been
        // given to another file.
        FallsSilent = false;
        shutdown(fSocket, SHUT_RDWR);
        fThread.join();
        close(fSocket);
    }
    // The connection stays open after the reply, whatever length was announced.
    std::atomic<bool> FallsSilent = false;
    // Above 0, the reply goes out in pieces of 1024 bytes with this pause after each. With 100, a
    // reply of 3000 bytes takes three pieces and about 300 ms.
    std::atomic<int> MillisecondsPerKilobyte = 0;
    // The connection is lost after the reply, instead of being closed.
    std::atomic<bool> BreaksOff = false;

    QString Url(const QString& path) const { return QStringLiteral("http://127.0.0.1:%1").arg(fPort) + path; }
    // Sends this instead of a reply until a request has a login. An example is "401
    // Login\r\nWWW-Authenticate: Basic".
    void AsksForLogin(const QByteArray& question) {
        std::lock_guard lock(fMutex);
        // The question ends in the name of the scheme, so the parameters that a client needs for
        // Basic or Digest can follow directly.
        fQuestion = "HTTP/1.1 " + question + " realm=\"x\", nonce=\"1\"\r\nContent-Length: 0\r\n\r\n";
    }
    QByteArray LastRequest() {
        std::lock_guard lock(fMutex);
        return fLastRequest;
    }

private:
    void Serve() {
        for (int client; (client = accept(fSocket, nullptr, nullptr)) >= 0; close(client)) {
            char request[4096];
            const ssize_t length = recv(client, request, sizeof request, 0);
            // The path is the second word of the request: "GET /a.png HTTP/1.1" gives "/a.png". A
            // failed recv counts as an empty request, with an empty path.
            const QByteArray path = QByteArray(request, qMax<ssize_t>(length, 0)).split(' ').value(1);
            {
                // The lock is held until the reply has been sent, so LastRequest and AsksForLogin
                // wait for a slow reply to end.
                std::lock_guard lock(fMutex);
                fLastRequest = QByteArray(request, qMax<ssize_t>(length, 0));
                // Without its first letter the name matches in either case, and also within
                // "Proxy-Authorization".
                const bool isAsked = !fQuestion.isEmpty() && !fLastRequest.contains("uthorization: ");
                // An unknown path yields an empty reply: nothing is sent and the connection just
                // closes.
                const QByteArray found = isAsked ? fQuestion : fReplies[path];
                const QByteArray reply =
                    found.isEmpty() || found.startsWith("HTTP") ? found : PieceOf(found, fLastRequest);
                const qsizetype piece = MillisecondsPerKilobyte > 0 ? 1024 : reply.size();
                for (qsizetype at = 0; at < reply.size(); at += piece) {
                    // Without MSG_NOSIGNAL, a client that hangs up early would end the whole test
                    // process with SIGPIPE. This way send returns -1 and the loop stops.
                    const ssize_t sent = send(client, reply.constData() + at,
                                              size_t(std::min(piece, reply.size() - at)), MSG_NOSIGNAL);
                    if (sent < 0)
                        break;
                    std::this_thread::sleep_for(std::chrono::milliseconds(MillisecondsPerKilobyte));
                }
            }
            while (FallsSilent)
                std::this_thread::sleep_for(std::chrono::milliseconds(10));
            if (BreaksOff)
                Reset(client);
        }
    }

    static QByteArray PieceOf(const QByteArray& file, const QByteArray& request) {
        constexpr QByteArrayView range = "bytes=";
        const qsizetype wanted = request.indexOf(range);
        // The number ends at the '-' of the range, where atoi stops. For a file of 300 bytes,
        // "bytes=101-" gives a piece of 101 bytes and the header "bytes 101-201/300". The 1 that
        // is added to the third makes up for rounding, so three requests in a row are enough for
        // the file.
        const int start = wanted < 0 ? 0 : std::atoi(request.constData() + wanted + range.size());
        const QByteArray piece = file.mid(start, file.size() / 3 + 1);
        return "HTTP/1.1 206 Partial Content\r\nConnection: close\r\nContent-Length: " +
               QByteArray::number(piece.size()) + "\r\nContent-Range: bytes " + QByteArray::number(start) +
               '-' + QByteArray::number(start + piece.size() - 1) + '/' + QByteArray::number(file.size()) +
               "\r\n\r\n" + piece;
    }

    static void Reset(int client) {
        // An abortive close discards what is still in the send queue, so the reply has to be
        // delivered first. With a linger time of 0, the close in Serve then sends a reset instead
        // of a normal end.
        int unsent = 0;
        while (ioctl(client, SIOCOUTQ, &unsent) == 0 && unsent > 0)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        const linger atOnce{.l_onoff = 1, .l_linger = 0};
        setsockopt(client, SOL_SOCKET, SO_LINGER, &atOnce, sizeof atOnce);
    }

    std::map<QByteArray, QByteArray> fReplies;
    std::mutex fMutex;
    QByteArray fLastRequest, fQuestion;
    int fSocket = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    int fPort = 0;
    std::thread fThread;
};

}
