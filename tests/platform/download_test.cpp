/*
 * Downloads from small local servers with canned replies and checks the two things that come back:
 * an extension if the download succeeded, and the bytes in a stream. The tests go through odd and
 * broken replies, a limit on the length, proxy logins, redirects to another host and a certificate
 * that has no known issuer. The options given to DownloadURLToStream carry the limit, the proxy
 * and the progress callback.
 */
#include "platform/engines/download.h"

#include <QProcess>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include "platform/files/streams.h"
#include "support/test_server.h"

namespace pixolan {
namespace {

TEST(Download, OnlyACompleteReplyOfTheFileIsASuccess) {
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
    // The extension comes from the media type: "image/svg+xml; x=/../y" gives svg, while
    // "image/../../etc/passwd" loses its dots and slashes and is cut after eight letters, to
    // etcpassw. Without a media type, the name in the URL decides, in small letters, so name.JPG
    // gives jpg.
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
    // The stream is new in each round, because a failed download can leave bytes behind: /cut
    // announces 1000 bytes, sends 9 and fails with those 9 in the stream. The text of a 404 page
    // doesn't get that far.
    for (const auto& c : cases) {
        TMemoryStream stream;
        EXPECT_EQ(DownloadURLToStream(c.Url, stream, {}), c.Extension) << c.Url.toStdString();
        EXPECT_EQ(stream.Bytes(), c.Content) << c.Url.toStdString();
    }

    TMemoryStream stream;
    TDownloadOptions options;
    // A callback that returns false ends the download. The same address succeeded above, so the
    // missing result can only come from this.
    options.TellProgress = [](int) { return false; };
    EXPECT_EQ(DownloadURLToStream(server.Url("/a"), stream, options), std::nullopt) << "stopped";
}

TEST(Download, AReplyThatIsTooLongEndsIt) {
    const TServer server({
        {"/announced", "HTTP/1.1 200 OK\r\nContent-Length: 5000\r\n\r\n" + QByteArray(5000, 'x')},
        {"/endless", "HTTP/1.1 200 OK\r\n\r\n" + QByteArray(5000, 'x')},
    });
    // Both replies have 5000 bytes, so 4999 must fail and 5000 must pass. /endless announces no
    // length, so its bytes can only be counted as they come.
    for (const char* path : {"/announced", "/endless"})
        for (int64_t most : {4999, 5000}) {
            TMemoryStream stream;
            TDownloadOptions options;
            options.LargestReply = most;
            EXPECT_EQ(DownloadURLToStream(server.Url(path), stream, options).has_value(), most == 5000)
                << path;
            EXPECT_LE(stream.Size(), most);
        }
}

TEST(Download, AProxyGetsALoginInTheFormThatItAsksFor) {
    const auto noProxy = qgetenv("no_proxy");
    for (const QByteArray form : {"Basic", "Digest"}) {
        // A proxy is asked for the whole URL and not just for the path, so that is what the reply
        // is filed under. Names that end in .invalid are reserved and belong to no real host.
        TServer proxy{{"http://example.invalid/a", "HTTP/1.1 200 OK\r\nContent-Length: 1\r\n\r\nx"}};
        proxy.AsksForLogin("407 Login\r\nProxy-Authenticate: " + form);
        // With no_proxy set, the request could go past the proxy.
        qunsetenv("no_proxy");
        for (const char* user : {"", "joe"}) {
            TMemoryStream stream;
            TDownloadOptions options;
            options.ProxyAddress = proxy.Url("");
            options.ProxyUser = user;
            // Without a user the 407 ends the download. With one, the request is repeated with a
            // header in the form that the proxy named.
            EXPECT_EQ(DownloadURLToStream("http://example.invalid/a", stream, options).has_value(),
                      *user != 0);
            EXPECT_EQ(proxy.LastRequest().contains("Proxy-Authorization: " + form), *user != 0);
        }
    }
    qputenv("no_proxy", noProxy);
}

TEST(Download, ALoginGoesOnlyToTheHostThatItIsFor) {
    TServer other{{"/a", "HTTP/1.1 200 OK\r\nContent-Length: 1\r\n\r\nx"}};
    // Both names lead to this machine, but for a login they are different hosts.
    const QByteArray elsewhere = other.Url("/a").replace("127.0.0.1", "localhost").toLatin1();
    TServer named{
        {"/moved", "HTTP/1.1 302 Found\r\nLocation: " + elsewhere + "\r\nContent-Length: 0\r\n\r\n"}};
    named.AsksForLogin("401 Login\r\nWWW-Authenticate: Basic");
    TMemoryStream stream;
    // This has to succeed first: if the redirect weren't followed, the missing header below would
    // prove nothing.
    ASSERT_TRUE(DownloadURLToStream(named.Url("/moved").replace("//", "//joe:secret@"), stream, {}));
    EXPECT_TRUE(named.LastRequest().contains("Authorization"));
    EXPECT_FALSE(other.LastRequest().contains("Authorization"));
}

TEST(Download, RefusesACertificateThatNobodyVouchesFor) {
    const QTemporaryDir folder;
    const QString key = folder.filePath("key.pem"), certificate = folder.filePath("certificate.pem");
    QProcess server;
    // The certificate signs itself but names the right address, so the missing issuer is the only
    // reason to refuse it.
    server.start("openssl", {"req", "-x509", "-newkey", "ed25519", "-nodes", "-subj", "/CN=127.0.0.1",
                             "-addext", "subjectAltName=IP:127.0.0.1", "-keyout", key, "-out", certificate});
    ASSERT_TRUE(server.waitForFinished(-1) && server.exitCode() == 0);
    server.start("openssl",
                 {"s_server", "-accept", "127.0.0.1:0", "-www", "-key", key, "-cert", certificate});
    QByteArray said;
    while (!said.contains("ACCEPT ") && server.waitForReadyRead())
        said += server.readAll();
    ASSERT_TRUE(said.contains("ACCEPT "));
    const QByteArray address = said.mid(said.indexOf("ACCEPT ") + 7).trimmed();
    TMemoryStream stream;
    EXPECT_EQ(DownloadURLToStream("https://" + address + "/", stream, {}), std::nullopt);
    EXPECT_EQ(stream.Size(), 0);
    // The server would run on without end, so it is killed and then waited for.
    server.kill();
    server.waitForFinished(-1);
}

}

}
