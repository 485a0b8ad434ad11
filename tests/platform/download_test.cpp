#include "platform/engines/download.h"

#include <map>
#include <thread>

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <gtest/gtest.h>

#include "platform/files/streams.h"

namespace pixolan {
namespace {

// Gives fixed replies to the paths of requests, one connection after the other.
class TServer {
public:
    explicit TServer(std::map<QByteArray, QByteArray> replies) : fReplies(std::move(replies)) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t length = sizeof address;
        EXPECT_EQ(bind(fSocket, reinterpret_cast<sockaddr*>(&address), length), 0);
        EXPECT_EQ(listen(fSocket, 5), 0);
        getsockname(fSocket, reinterpret_cast<sockaddr*>(&address), &length);
        fPort = ntohs(address.sin_port);
        fThread = std::thread([this] { Serve(); });
    }
    ~TServer() {
        shutdown(fSocket, SHUT_RDWR);
        fThread.join();
        close(fSocket);
    }
    QString Url(const QString& path) const { return QStringLiteral("http://127.0.0.1:%1").arg(fPort) + path; }

private:
    void Serve() {
        for (int client; (client = accept(fSocket, nullptr, nullptr)) >= 0; close(client)) {
            char request[4096];
            const ssize_t length = recv(client, request, sizeof request, 0);
            const QByteArray path = QByteArray(request, qMax<ssize_t>(length, 0)).split(' ').value(1);
            const QByteArray reply = fReplies[path];
            send(client, reply.constData(), size_t(reply.size()), MSG_NOSIGNAL);
        }
    }

    std::map<QByteArray, QByteArray> fReplies;
    int fSocket = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    int fPort = 0;
    std::thread fThread;
};

TEST(Download, OnlyACompleteReplyOfTheFileIsASuccess) {
    qputenv("no_proxy", "*");
    const TServer server({
        {"/a", "HTTP/1.1 200 OK\r\nContent-Type: image/svg+xml; x=/../y\r\nContent-Length: 4\r\n\r\nsvg!"},
        {"/long", "HTTP/1.1 200 OK\r\nContent-Type: image/../../etc/passwd\r\nContent-Length: 1\r\n\r\nx"},
        {"/name.JPG", "HTTP/1.1 200 OK\r\nContent-Length: 1\r\n\r\nx"},
        {"/moved", "HTTP/1.1 302 Found\r\nLocation: /a\r\nContent-Length: 0\r\n\r\n"},
        {"/file", "HTTP/1.1 302 Found\r\nLocation: file:///etc/passwd\r\nContent-Length: 0\r\n\r\n"},
        {"/missing", "HTTP/1.1 404 Not Found\r\nContent-Type: text/html\r\nContent-Length: 4\r\n\r\noops"},
        {"/cut", "HTTP/1.1 200 OK\r\nContent-Type: image/png\r\nContent-Length: 1000\r\n\r\nonly this"},
        {"/empty", "HTTP/1.1 200 OK\r\nContent-Type: image/png\r\nContent-Length: 0\r\n\r\n"},
    });
    const struct {
        QString Url;
        std::optional<QString> Extension;
        QByteArray Content;
    } cases[] = {
        {server.Url("/a"), "svg", "svg!"},
        {server.Url("/long"), "etcpassw", "x"},
        {server.Url("/name.JPG"), "jpg", "x"},
        {server.Url("/moved"), "svg", "svg!"},
        {server.Url("/file"), std::nullopt, ""},
        {server.Url("/missing"), std::nullopt, ""},
        {server.Url("/cut"), std::nullopt, "only this"},
        {server.Url("/empty"), std::nullopt, ""},
        {"file:///etc/passwd", std::nullopt, ""},
        {"", std::nullopt, ""},
    };
    for (const auto& c : cases) {
        TMemoryStream stream;
        EXPECT_EQ(DownloadURL(c.Url, stream, {}), c.Extension) << c.Url.toStdString();
        EXPECT_EQ(stream.Bytes(), c.Content) << c.Url.toStdString();
    }

    TMemoryStream stream;
    TDownloadOptions options;
    options.OnProgress = [](int) { return false; };
    EXPECT_EQ(DownloadURL(server.Url("/a"), stream, options), std::nullopt) << "stopped";
}

}
}
