/*
 * Takes archive files on disk through creation, appending, reading during growth, a full disk and
 * the release of space. A stream that is encrypted gives no file to read or write until it has its
 * key, so the order is to open it, create the encryption or recover the key, and only then ask for
 * its files. Open does this for the tests, WriteUnits appends one session, and ReadUnit gets a
 * text back by the offset that was noted when it was written.
 */
#include "archive/format/units/archive_file.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <thread>

#include "archive/format/messages.h"
#include "archive/format/units/output_stream_manager.h"
#include "archive/format/units/unit_reader.h"
#include "core/common/exception.h"
#include "core/common/random.h"
#include "core/file/posix_file.h"
#include "io/files/file_delegate.h"
#include "support/file_driver.h"
#include "support/temporary_folder.h"
#include "support/thrown_error.h"

namespace ArchiveApi {
namespace {

using Common::Error;
using Crypto::EncryptionParameters;

// An empty password adds no protector, and then the file isn't encrypted at all. With algorithm 0
// there is a key to recover, but the content stays legible.
EncryptionParameters MakeParameters(std::u16string_view password, int32_t algorithm = 3) {
    EncryptionParameters parameters;
    parameters.algorithm = algorithm;
    parameters.pbkdf2Exponent = 4;
    if (!password.empty()) parameters.protectors.push_back({{}, Crypto::SecretText(password)});
    return parameters;
}

class ArchiveFile : public testing::Test {
protected:
    // Each call opens the path anew, so every stream has a descriptor and a position of its own.
    std::unique_ptr<Common::posix_file> OpenFile() {
        return std::make_unique<Common::posix_file>(open(path_.c_str(), O_RDWR | O_CREAT, 0600), 0);
    }

    // Creates the file, or opens it with the password.
    std::shared_ptr<Stream> Open(const EncryptionParameters& parameters) {
        auto stream = OpenReadWriteStream(OpenFile());
        uint64_t size = 0;
        // A locked stream gives no output file, so an encrypted archive goes on to Unlock. Only a
        // file that can be written and is still empty gets an encryption.
        if (stream->GetOFile(size) && size == 0)
            Common::ThrowIfError(stream->CreateEncryption(parameters));
        else
            Unlock(*stream, parameters);
        return stream;
    }

    // The key information comes from the file itself. Together with the password it yields the
    // key, and a failure in any of these steps is thrown.
    static void Unlock(Stream& stream, const EncryptionParameters& parameters) {
        if (!stream.IsEncrypted()) return;
        Crypto::KeyInformation information;
        Crypto::KeyBlob key;
        Common::ThrowIfError(stream.GetKeyInformation(information));
        Common::ThrowIfError(RecoverEncryptionSettings(parameters, information, key));
        Common::ThrowIfError(stream.SetRecoveredKey(key));
    }

    // Has to stay in front of path_, which is built from it. The test framework makes a new
    // fixture for each test, so no test sees the file of another.
    TemporaryFolder folder_;
    const std::string path_ = folder_.Path() / "archive";
};

// Appends a unit for each text, all in one session.
Error WriteUnits(Stream& stream, const std::vector<std::string>& texts,
                 std::vector<uint64_t>& offsets) {
    uint64_t size = 0;
    // The stream must be unlocked, since the pointer is used unchecked. The call also sets size,
    // the place where the new units begin.
    Common::o_file& file = *stream.GetOFile(size);
    OutputStreamManager manager(file, size, stream.GetCompressionLevel(), 0x205, 128);
    for (const std::string& text : texts) {
        const auto unit = manager.CreateRandomStream(BLOCK_TYPE_METADATA, false);
        unit->Write(text.data(), text.size());
        const FlushOffsetHolder place = unit->Flush();
        const uint64_t offset = place.GetOffset();
        // A unit that could not be written leaves no offset, so the list may end up shorter than
        // the texts.
        if (place.IsStreamHealthy()) offsets.push_back(offset);
    }
    return manager.Flush(true);
}

std::string ReadUnit(InputStreamManager& input, uint64_t offset) {
    // The text begins at 4 in the unpacked unit, hence the size less four. The offset has to be
    // that of a unit, or there would be nothing to subtract from.
    std::string text(input.GetUnpackedSize(offset) - 4, 0);
    text.resize(input.ReadAt({offset, 4}, text.data(), text.size()));
    return text;
}

// Random bytes hardly pack, and a long run of them doesn't turn up twice by chance. That lets a
// test search the raw file for them.
std::string MakeNoise(size_t size) {
    std::string noise(size, 0);
    Common::GetRandomBytes(noise.data(), size, false);
    return noise;
}

TEST_F(ArchiveFile, GrowsWhileOthersReadIt) {
    const EncryptionParameters kinds[] = {MakeParameters(u""), MakeParameters(u"secret"),
                                          MakeParameters(u"secret", 0)};
    for (const EncryptionParameters& parameters : kinds) {
        SCOPED_TRACE(parameters.algorithm);
        // Without a file, the next Open finds size 0 and sets up the encryption of this round.
        std::filesystem::remove(path_);
        const std::vector<std::string> texts = {"first", MakeNoise(300'001), "", MakeNoise(77)};
        std::vector<uint64_t> offsets;
        ASSERT_FALSE(WriteUnits(*Open(parameters), texts, offsets));

        const auto appending = Open(parameters);
        appending->SetCompressionLevel(0);
        const auto reading = OpenReadStream(OpenFile());
        Unlock(*reading, parameters);
        uint64_t size;
        // A stream opened for reading gives no output file, even when it has its key.
        EXPECT_FALSE(reading->GetOFile(size));

        std::vector<uint64_t> new_offsets;
        Error error;
        // The thread alone uses new_offsets and error until it is joined, so they need no lock.
        std::thread writer([&] {
            for (int session = 0; session < 10 && !error; ++session)
                error = WriteUnits(*appending, texts, new_offsets);
        });
        for (int round = 0; round < 20; ++round)
            for (Stream* stream : {&*appending, &*reading}) {
                // A new manager has nothing unpacked yet, so each round really goes to the growing
                // file.
                InputStreamManager input(*stream->GetIFile(), true, 1 << 20);
                // Counts 3, 2, 1, 0 and stops before the unsigned index would wrap. Going
                // backwards also makes the reads jump about in the file.
                for (size_t i = texts.size(); i-- > 0;)
                    EXPECT_TRUE(ReadUnit(input, offsets[i]) == texts[i]);
            }
        writer.join();
        ASSERT_FALSE(error);
        ASSERT_EQ(new_offsets.size(), 10 * texts.size());
        // This stream was opened before the ten sessions were appended, and it has to see them
        // all.
        InputStreamManager input(*reading->GetIFile(), true, 1 << 20);
        for (size_t i = 0; i < new_offsets.size(); ++i)
            EXPECT_TRUE(ReadUnit(input, new_offsets[i]) == texts[i % texts.size()]);

        const std::string bytes = ContentsOf(*OpenFile());
        // Only with a protector and an algorithm other than 0 must the noise be missing from the
        // raw bytes.
        const bool is_plain = parameters.protectors.empty() || parameters.algorithm == 0;
        EXPECT_EQ(bytes.find(texts[3]) != std::string::npos, is_plain);
    }
}

TEST_F(ArchiveFile, GivesNothingWithoutItsKey) {
    const auto stream = Open(MakeParameters(u"secret"));
    std::vector<uint64_t> offsets;
    ASSERT_FALSE(WriteUnits(*stream, {"text"}, offsets));

    for (const auto* password : {u"wrong", u""}) {
        // No password at all fails in the same way as a wrong one.
        EXPECT_EQ(ThrownError([&] { Open(MakeParameters(password)); }).GetCode(),
                  Messages::FileAccessDenied.code);
    }
    const auto locked = OpenReadWriteStream(OpenFile());
    uint64_t size;
    // Until the key is there, a locked stream has neither input nor output and counts as being at
    // its end.
    EXPECT_TRUE(locked->IsEncrypted());
    EXPECT_FALSE(locked->GetIFile());
    EXPECT_TRUE(locked->IsEndOfFile());
    EXPECT_FALSE(locked->GetOFile(size));
    // A key that doesn't fit is reported and must not unlock anything.
    EXPECT_TRUE(locked->SetRecoveredKey(Crypto::KeyBlob{Crypto::kAesKey, 1, 2}));
    EXPECT_FALSE(locked->GetIFile());
    // An encrypted archive takes no new parameters.
    EXPECT_EQ(locked->CreateEncryption(MakeParameters(u"new")).GetCode(),
              Messages::InvalidApiUsage.code);
    // An Error is false when all went well, so this expects success.
    EXPECT_FALSE(Crypto::RecoverObjectKey(*locked, u"secret"));
    ASSERT_TRUE(locked->GetIFile());
    EXPECT_FALSE(locked->IsEndOfFile());
    // Standing at the end is not enough. The stream tells of its end once a read there finds
    // nothing; size merely serves as the buffer.
    locked->GetIFile()->SeekEnd(0);
    Common::Read(*locked->GetIFile(), &size, 1);
    EXPECT_TRUE(locked->IsEndOfFile());
    EXPECT_TRUE(locked->GetOFile(size));
}

TEST_F(ArchiveFile, IsRefusedWhenCutInItsKeyInformation) {
    const struct {
        // Strings with zeros inside are given with their length. An empty file is no error, since
        // that is how a new archive begins.
        std::string bytes;
        uint32_t error;
        bool is_encrypted;
    } cases[] = {
        {"", 0, false},
        {"abc", Messages::StreamTooShort.code, false},
        {{"\xE0\1\0\0", 4}, Messages::StreamTooShort.code, false},
        {{"\xE0\0\0\0x", 5}, Messages::StreamTooShort.code, false},
        {{"\xE8\1\0\0x", 5}, Messages::StreamTooShort.code, false},
        {{"\xE0\1\0\0x", 5}, 0, true},
        {{"\x90\1\0\0", 4}, 0, false},
    };
    for (const auto& c : cases) {
        std::shared_ptr<Stream> stream;
        const Error error = ThrownError([&] { stream = OpenReadStream(MakePlainFile(c.bytes)); });
        EXPECT_EQ(error.GetCode(), c.error) << testing::PrintToString(c.bytes);
        // The pointer stays null when opening throws, so it is tested first.
        EXPECT_EQ(stream && stream->IsEncrypted(), c.is_encrypted);
    }
}

// Takes no more than `room` bytes, as a disk that fills up.
class SmallFile final : public VizOdiziv::RioFileDelegate {
public:
    SmallFile(std::shared_ptr<Common::rio_file> file, size_t room)
        : RoMixin(std::move(file)), room_(room) {}
    // Passes on what still fits and sets no error, so the writer has to notice the short count.
    // With a room of 30, a write of 50 gives 30, and the next one gives 0.
    void Write(const void* buffer, size_t size, size_t& count) override {
        RoMixin::Write(buffer, std::min(size, room_), count);
        room_ -= count;
    }

private:
    size_t room_;
};

TEST_F(ArchiveFile, TellsThatTheDiskIsFull) {
    const EncryptionParameters parameters = MakeParameters(u"secret");
    const auto fresh = OpenReadWriteStream(std::make_unique<SmallFile>(OpenFile(), 30));
    // The key information doesn't fit into 30 bytes. The code is looked for within the error,
    // which may have others around it.
    EXPECT_TRUE(fresh->CreateEncryption(parameters).FindByCode(Messages::DiskFull.code));
    uint64_t size;
    EXPECT_FALSE(fresh->GetOFile(size));  // or it would be written in plain

    std::filesystem::remove(path_);
    std::vector<uint64_t> offsets;
    ASSERT_FALSE(WriteUnits(*Open(parameters), {"first"}, offsets));
    const uint64_t first_size = std::filesystem::file_size(path_);
    const std::string text = MakeNoise(200);
    bool is_full = true;
    // Gives the disk 16 bytes more each time until the session fits, so that the write breaks off
    // at many places. The first unit must stay readable after every one of them.
    for (size_t room = 0; is_full; room += 16) {
        std::filesystem::resize_file(path_, first_size);
        // A failed round may have noted an offset for the second unit, which is cut off here
        // together with the file.
        offsets.resize(1);
        const auto stream = OpenReadWriteStream(std::make_unique<SmallFile>(OpenFile(), room));
        Unlock(*stream, parameters);
        is_full = bool(WriteUnits(*stream, {text}, offsets));
        InputStreamManager input(*stream->GetIFile(), true, 1 << 20);
        EXPECT_EQ(ReadUnit(input, offsets[0]), "first");
        if (is_full) continue;
        EXPECT_EQ(ReadUnit(input, offsets.at(1)), text);
    }
}

// The key information stays, and so does the last block, which the next one needs.
TEST_F(ArchiveFile, FreesSpaceAtItsBeginning) {
    const EncryptionParameters kinds[] = {MakeParameters(u""), MakeParameters(u"secret"),
                                          MakeParameters(u"secret", 0)};
    for (const EncryptionParameters& parameters : kinds) {
        std::filesystem::remove(path_);
        const std::string text = MakeNoise(1 << 20);
        std::vector<uint64_t> offsets;
        ASSERT_FALSE(WriteUnits(*Open(parameters), {text, text}, offsets));

        uint64_t size;
        const auto stream = Open(parameters);
        Common::o_file& file = *stream->GetOFile(size);
        // Frees everything in front of the second unit, counted in offsets of the archive.
        Common::SdatIoctlRequest request(0, offsets[1]);
        file.IOCTL(request);
        ASSERT_TRUE(file.IsOk());
        struct stat status;
        ASSERT_EQ(stat(path_.c_str(), &status), 0);
        // st_blocks counts what is really allocated, in pieces of 512 bytes. Two texts take 2 MiB,
        // and with the first one freed less than 1.5 MiB may be left. The file system must support
        // holes for this.
        EXPECT_LT(status.st_blocks * 512, 3 << 19);

        const auto reopened = Open(parameters);
        InputStreamManager input(*reopened->GetIFile(), true, 1);
        EXPECT_TRUE(ReadUnit(input, offsets[1]) == text);
    }
}

}  // namespace
}  // namespace ArchiveApi
