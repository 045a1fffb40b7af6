#pragma once

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <string>
#include <thread>

#include "core/file/posix_descriptor.h"
#include "support/temporary_folder.h"

// What a shell command writes.
inline std::string OutputOf(const std::string& command) {
    FILE* output = popen(command.c_str(), "r");
    std::string text;
    for (int c; (c = fgetc(output)) != EOF;) text += static_cast<char>(c);
    EXPECT_EQ(pclose(output), 0) << command;
    return text;
}

// Writes a certificate that signs itself, with its key, to a PEM file.
inline void MakeCertificate(const std::string& file, const std::string& subject,
                            const std::string& options = {}) {
    OutputOf("openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -keyout '" +
             file + "' -out '" + file + ".crt' -subj '" + subject + "' " + options +
             " 2>/dev/null && cat '" + file + ".crt' >>'" + file + "' && rm '" + file + ".crt'");
}

// `openssl s_server` behind a local socket. It talks to one client after the other.
class TlsServer {
public:
    explicit TlsServer(const std::string& options) {
        int ends[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
        Console = Common::Descriptor(ends[0]);
        const Common::Descriptor other(ends[1]);
        // It takes short paths only.
        const std::string command = "cd '" + folder_.Path().string() +
                                    "' && exec openssl s_server -unix socket " + options + " 2>log";
        process_ = fork();
        if (process_ == 0) {
            dup2(other.Get(), STDIN_FILENO);
            dup2(other.Get(), STDOUT_FILENO);
            execl("/bin/sh", "sh", "-c", command.c_str(), nullptr);
            _exit(127);
        }
    }
    TlsServer(const TlsServer&) = delete;
    TlsServer& operator=(const TlsServer&) = delete;
    ~TlsServer() {
        kill(process_, SIGKILL);
        waitpid(process_, nullptr, 0);
    }

    Common::Descriptor Connect() const {
        sockaddr_un address{AF_UNIX, {}};
        GetPath().copy(address.sun_path, sizeof(address.sun_path) - 1);
        Common::Descriptor client(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
        while (connect(client.Get(), reinterpret_cast<sockaddr*>(&address), sizeof(address)) != 0) {
            if (waitpid(process_, nullptr, WNOHANG) != 0) {
                ADD_FAILURE() << "The server has ended.";
                return Common::Descriptor();
            }
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
        return client;
    }

    std::string GetLogPath() const { return folder_.Path() / "log"; }  // of its standard error

    // With "-quiet": what the client sends comes out here, and what is written here goes to it.
    Common::Descriptor Console;

private:
    std::string GetPath() const { return folder_.Path() / "socket"; }

    const TemporaryFolder folder_;
    pid_t process_;
};
