/*
 * Tests that check an encrypting output wrapper and a decrypting input wrapper around one
 * in-memory file, by the bytes they give and by the log of what they ask of that file. A chain
 * starts with OpenChain, which puts a 16-byte chain block before the data, takes the data through
 * Write, and ends with CloseChain, which fills the last block up with zeros. Flush and a change of
 * buffer come outside a chain. Reading goes the other way: each block needs the cipher block
 * before it, which explains most of the extents expected in the logs.
 */
#include <cstring>
#include <fstream>
#include <limits>
#include <random>

#include "backup/crypt/decrypt.h"
#include "backup/crypt/encrypt.h"
#include "backup/ioctl_requests.h"
#include "core/file/memory_file.h"
#include "core/file/posix_folder.h"
#include "core/file/pread_file.h"
#include "core/file/punch_holes.h"
#include "io/files/file_delegate.h"

namespace Crypto {
namespace {

using namespace Common;
using namespace VizOdiziv;

// The first byte tells the kind of key and the key itself follows, as bytes 0, 7, 14 and so on.
// The highest, 31 * 7 = 217, still fits in a byte. The OpenSSL test spells out the same bytes in
// hex, so both must change together.
KeyBlob MakeAesKey(size_t length) {
    KeyBlob key{kAesKey};
    for (size_t i = 0; i < length; ++i) key.push_back(uint8_t(i * 7));
    return key;
}

// The generator starts from its default seed, so each call gives the same bytes, and a shorter
// result is the beginning of a longer one.
std::string MakeData(size_t size) {
    std::minstd_rand random;
    std::string data(size, 0);
    for (char& byte : data) byte = char(random() >> 8);
    return data;
}

// A file in memory that writes down the requests and the extents of what is read and written, and
// answers requests as a test says.
class LoggedFile final : public RioFileDelegate, public pread_file {
public:
    // The contents go through the logging Write below, so the log is emptied and the position set
    // back before a test sees the file.
    explicit LoggedFile(const std::string& contents = "")
        : RioFileDelegate(std::make_shared<MemoryFile>()) {
        Common::Write(*this, contents.data(), contents.size());
        Seek(0);
        TakeLog();
    }

    void Read(void* buffer, size_t size, size_t& count) override {
        // SeekRel(0) tells the position without moving it. It is noted before the read moves on,
        // together with the size asked for, not the count received.
        Note("read", SeekRel(0), size);
        RioFileDelegate::Read(buffer, size, count);
    }
    void Write(const void* buffer, size_t size, size_t& count) override {
        // Noted before the refusal, so a refused write shows up in the log too.
        Note("write", SeekRel(0), size);
        if (refuses_writes) return SetError(Error(Messages::DiskFull));
        RioFileDelegate::Write(buffer, size, count);
    }
    // Reads straight from memory: neither the position nor the log changes. Past the end it gives
    // a count of 0 and no error.
    Error Pread(int64_t position, void* buffer, size_t size, size_t& count) override {
        const auto& memory = static_cast<MemoryFile&>(GetDelegatee());
        const size_t left = std::max<int64_t>(contents_size - position, 0);
        count = std::min(size, left);
        if (count != 0) std::memcpy(buffer, memory.GetData() + position, count);
        return {};
    }
    void IOCTL(IoctlRequest& request) override {
        if (request.tag == IoctlRequest("HDCH").tag)
            return Note("kind", static_cast<HdchIoctlRequest&>(request).parameter);
        if (request.tag == IoctlRequest("PRED").tag) {
            // Pread goes by the size at the time of this request. Until then contents_size is 0
            // and Pread finds nothing.
            contents_size = GetSize();
            static_cast<PredIoctlRequest&>(request).reader = this;
        } else if (request.tag == IoctlRequest("PRLD").tag) {
            const auto& region = static_cast<PrldIoctlRequest&>(request);
            // Without takes_advice an ADVS request falls through to the last branch and is refused
            // as not supported.
            Note("ahead", region.region_offset, region.region_size);
        } else if (request.tag == IoctlRequest("ADVS").tag && takes_advice) {
            const auto& advice = static_cast<AdvsIoctlRequest&>(request);
            Note("advice", advice.offset, advice.size);
        } else if (request.tag == IoctlRequest("GVBN").tag) {
            static_cast<GvbnIoctlRequest&>(request).volume_start = volume.offset;
            static_cast<GvbnIoctlRequest&>(request).volume_size = volume.length;
        } else if (request.tag != IoctlRequest("STNF").tag) {
            SetNotSupported();
        }
    }

    std::string TakeLog() { return std::exchange(log_, ""); }

    bool refuses_writes = false;
    bool takes_advice = false;
    // Given as the answer to GVBN whatever the position is; a test has to choose one that fits.
    FileRange volume{};
    int64_t contents_size = 0;

private:
    // Adds one entry such as "write 16 16; ", the numbers in the order given. The tests compare
    // these strings exactly.
    template <class... Numbers>
    void Note(const char* what, Numbers... numbers) {
        log_ += what;
        ((log_ += " " + std::to_string(numbers)), ...);
        log_ += "; ";
    }

    std::string log_;
};

// Moves the position to the end and adds a read to the log.
std::string ContentsOf(LoggedFile& file) {
    std::string contents(file.GetSize(), 0);
    file.Seek(0);
    Read(file, contents.data(), contents.size());
    return contents;
}

void Write(o_file& file, const std::string& data) { Common::Write(file, data.data(), data.size()); }

// Gives the padding: the data begins behind it.
uint64_t OpenChain(o_file& file, uint64_t offset) {
    WpadIoctlRequest request;
    request.offset = offset;
    file.IOCTL(request);
    EXPECT_EQ(request.alignment, 16u);
    return request.padding_size;
}

// Writes out what was held back and gives the number of zeros added to fill the last block, 8
// after 200 bytes of data.
uint64_t CloseChain(o_file& file) {
    FlenIoctlRequest request;
    file.IOCTL(request);
    return request.filler_size;
}

std::shared_ptr<o_file> Encrypt(const std::shared_ptr<LoggedFile>& file, size_t key_length = 16) {
    std::shared_ptr<o_file> encrypted = file;
    EXPECT_FALSE(WrapForEncryption(encrypted, MakeAesKey(key_length)));
    return encrypted;
}

std::shared_ptr<ri_file> Decrypt(const std::shared_ptr<LoggedFile>& file, size_t key_length = 16) {
    std::shared_ptr<ri_file> decrypted = file;
    EXPECT_FALSE(WrapForDecryption(decrypted, MakeAesKey(key_length)));
    return decrypted;
}

class EncryptedFile : public PosixFolder {};

TEST_F(EncryptedFile, HoldsWhatOpenSslDecrypts) {
    const std::string data = MakeData(100'000);
    for (const size_t key_length : {16, 24, 32}) {
        for (const size_t offset : {0, 5, 16}) {
            const auto file = std::make_shared<LoggedFile>();
            Write(*file, std::string(offset, 'x'));
            const auto encrypted = Encrypt(file, key_length);
            const size_t start = offset + OpenChain(*encrypted, offset);
            EXPECT_EQ(start, (offset + 15) / 16 * 16 + 16);

            std::minstd_rand random;
            for (size_t done = 0, piece; done < data.size(); done += piece) {
                // Three pieces in four are shorter than 70 bytes and so mostly end inside a block;
                // the others may span thousands of blocks. An empty piece is possible too, and
                // just takes another round.
                piece = random() % 4 ? random() % 70 : random() % 40'000;
                piece = std::min(piece, data.size() - done);
                Write(*encrypted, data.substr(done, piece));
            }
            // The negation wraps around in unsigned arithmetic, and as 16 divides the power of two
            // it wraps at, the remainder is the distance to the next whole block.
            EXPECT_EQ(CloseChain(*encrypted), -data.size() % 16);
            // Only after CloseChain, as Flush is refused while a chain is open.
            encrypted->Flush();
            EXPECT_TRUE(encrypted->IsOk());

            const std::string contents = ContentsOf(*file);
            // The streams are temporaries, closed at the end of each statement, so both files are
            // complete before the shell reads them.
            std::ofstream(path_ + "/chain") << contents.substr(start - 16, 16);
            std::ofstream(path_ + "/cipher") << contents.substr(start);
            std::string key;
            for (size_t i = 0; i < key_length; ++i) {
                char digits[3];
                std::snprintf(digits, sizeof digits, "%02x", int(uint8_t(i * 7)));
                key += digits;
            }
            const std::string cipher =
                " -nopad -aes-" + std::to_string(key_length * 8) + "-cbc -K ";
            // The block before the data serves as the initialization vector. With -nopad OpenSSL
            // leaves the zeros at the end in place instead of looking for padding of its own.
            EXPECT_EQ(Shell("openssl enc -d -in cipher -iv $(xxd -p chain)" + cipher + key),
                      data + std::string(-data.size() % 16, 0));
            // Decrypted with a zero vector, the chain block must give 16 zeros: it is a zero block
            // encrypted with the same key. OpenSSL warns that the vector "0" is short and fills it
            // up with zeros.
            EXPECT_EQ(Shell("openssl enc -d -in chain -iv 0" + cipher + key + " 2>/dev/null"),
                      std::string(16, 0));
        }
    }
}

TEST(EncryptedStream, WritesAllButTheLastBlocksAtOnce) {
    const auto file = std::make_shared<LoggedFile>();
    const auto encrypted = Encrypt(file);
    OpenChain(*encrypted, 0);
    Write(*encrypted, "x");
    EXPECT_EQ(file->TakeLog(), "");
    EXPECT_EQ(CloseChain(*encrypted), 15u);
    EXPECT_EQ(file->TakeLog(), "write 0 16; write 16 16; ");

    CrbfIoctlRequest buffer(100);
    encrypted->IOCTL(buffer);
    OpenChain(*encrypted, 32);
    Write(*encrypted, std::string(200, 'x'));
    // A buffer of 100 is used as 96, six whole blocks. The chain block and 200 bytes make 216: two
    // buffers go out, and the last 24 bytes stay until CloseChain adds 8 zeros and writes them.
    EXPECT_EQ(file->TakeLog(), "write 32 96; write 128 96; ");
    EXPECT_EQ(OpenChain(*encrypted, 32 + 16 + 200), 0u);  // there already: the chain goes on
    EXPECT_EQ(CloseChain(*encrypted), 8u);
}

// A block counts as the higher of its own kind and that of the one behind it.
TEST(EncryptedStream, TellsTheKindOfDataBeforeItsFirstBlock) {
    const auto file = std::make_shared<LoggedFile>();
    const auto encrypted = Encrypt(file);
    const auto set_kind = [&](uint32_t kind) {
        HdchIoctlRequest request(kind);
        encrypted->IOCTL(request);
    };
    OpenChain(*encrypted, 0);
    Write(*encrypted, "1234");
    set_kind(3);
    Write(*encrypted, std::string(40, 'x'));
    // The data of kind 3 begins at position 20, within the block at 16. The chain block at 0
    // stands right before that block, so the kind is told ahead of it as well.
    EXPECT_TRUE(file->TakeLog().starts_with("kind 3; write 0 16; "));
    set_kind(0);
    Write(*encrypted, std::string(10, 'x'));
    CloseChain(*encrypted);
    // Data of kind 3 ends at position 60, within the block at 48, so that block still counts as 3
    // and kind 0 is told only before the one at 64.
    EXPECT_EQ(file->TakeLog(), "write 32 16; write 48 16; kind 0; write 64 16; ");

    set_kind(2);  // outside a chain at once
    EXPECT_EQ(file->TakeLog(), "kind 2; ");
}

TEST(EncryptedStream, RefusesMisuseAndKeepsErrors) {
    const auto file = std::make_shared<LoggedFile>();
    const auto encrypted = Encrypt(file);
    Write(*encrypted, "x");
    EXPECT_EQ(encrypted->TakeError().GetCode(), Messages::InvalidUsage.code);
    // One byte short of two blocks.
    CrbfIoctlRequest buffer(31);
    encrypted->IOCTL(buffer);
    EXPECT_EQ(encrypted->TakeError().GetCode(), Messages::InvalidUsage.code);
    OpenChain(*encrypted, 0);
    encrypted->Flush();
    EXPECT_EQ(encrypted->TakeError().GetCode(), Messages::InvalidUsage.code);

    // Held back blocks outlive a failure, and are then written as if there had been none.
    Write(*encrypted, std::string(20, 'a'));
    file->refuses_writes = true;
    CloseChain(*encrypted);
    EXPECT_EQ(encrypted->TakeError().GetCode(), Messages::DiskFull.code);
    file->refuses_writes = false;
    CloseChain(*encrypted);
    EXPECT_TRUE(encrypted->IsOk());
    char text[21] = {};
    const auto decrypted = Decrypt(file);
    decrypted->Seek(16);
    Read(*decrypted, text, 20);
    EXPECT_EQ(text, std::string(20, 'a'));

    // In the middle of much data the chain is lost.
    OpenChain(*encrypted, 48);
    file->refuses_writes = true;
    Write(*encrypted, std::string(100, 'a'));
    // The file still refuses writes below, so InvalidUsage instead of DiskFull there shows that
    // the chain is gone and no write was tried.
    EXPECT_EQ(encrypted->TakeError().GetCode(), Messages::DiskFull.code);
    Write(*encrypted, "x");
    EXPECT_EQ(encrypted->TakeError().GetCode(), Messages::InvalidUsage.code);
}

TEST(WrappingFiles, DependsOnTheKey) {
    const KeyBlob password = {kPasswordKey, 'a'}, wide = {kWidePasswordKey};
    // No kind at all, a kind that is refused, an AES key without bytes, and one with 19 bytes,
    // which is none of 16, 24 and 32.
    const KeyBlob damaged[] = {{}, {3}, {kAesKey}, KeyBlob(20, kAesKey)};
    const auto file = std::make_shared<LoggedFile>();
    std::shared_ptr<o_file> output = file;
    std::shared_ptr<ri_file> input = file;
    for (const KeyBlob& key : {password, wide}) {
        EXPECT_FALSE(WrapForEncryption(output, key));
        EXPECT_FALSE(WrapForDecryption(input, key));
    }
    for (const KeyBlob& key : damaged) {
        EXPECT_EQ(WrapForEncryption(output, key).GetCode(), Messages::FileCorrupted.code);
        EXPECT_EQ(WrapForDecryption(input, key).GetCode(), Messages::FileCorrupted.code);
    }
    // Password keys succeed but wrap nothing, and a failure leaves the pointer as it was.
    EXPECT_EQ(output, file);
    EXPECT_EQ(input, file);
    output = nullptr;
    // A missing file is an error even with a key that would wrap nothing.
    EXPECT_EQ(WrapForEncryption(output, password).GetCode(), Messages::CannotOpenFile.code);
}

// An encrypted file with its data from position 16 on, and zeros behind it up to a whole block.
std::string MakeEncrypted(const std::string& data) {
    const auto file = std::make_shared<LoggedFile>();
    const auto encrypted = Encrypt(file);
    OpenChain(*encrypted, 0);
    Write(*encrypted, data);
    CloseChain(*encrypted);
    return ContentsOf(*file);
}

TEST(DecryptedFile, ReadsAnywhereAlsoWhenCut) {
    const std::string data = MakeData(1000), whole = MakeEncrypted(data);
    std::minstd_rand random;
    for (size_t size = 0; size <= whole.size(); ++size) {
        const auto file = std::make_shared<LoggedFile>(whole.substr(0, size));
        // Every other file refuses advice, which must not surface as an error of the decrypted
        // file.
        file->takes_advice = size % 2;
        const auto decrypted = Decrypt(file);
        PredIoctlRequest positional;
        decrypted->IOCTL(positional);
        for (int i = 0; i < 20; ++i) {
            // Only whole blocks behind the chain block can be read: a file cut to 100 bytes has 96
            // - 16 = 80.
            const size_t readable = std::max<size_t>(size / 16 * 16, 16) - 16;
            // Every third round goes on where the last one stopped; the others jump, up to 19
            // bytes past the end. A position below 16 makes start wrap around, which start + 16
            // undoes.
            const size_t start = i % 3 ? random() % (readable + 20) : decrypted->SeekRel(0) - 16;
            const std::string expected =
                start < readable ? (data + std::string(8, 0))
                                       .substr(start, std::min<size_t>(readable - start, i * i))
                                 : "";
            if (i % 5 == 4) {
                GvbnIoctlRequest volume;
                // A volume that begins at most 39 bytes before the position and so contains it,
                // often starting inside a block. It may change the order of reads, but not the
                // bytes.
                file->volume = {start + 16 - random() % std::min<size_t>(start + 16, 40), 200};
                decrypted->Seek(start + 16);
                decrypted->IOCTL(volume);
            }
            std::string read(i * i, 0);
            size_t count;
            decrypted->Seek(start + 16);
            decrypted->Read(read.data(), read.size(), count);
            ASSERT_EQ(read.substr(0, count), expected) << size << " " << start;
            ASSERT_EQ(decrypted->SeekRel(0), start + 16 + count);
            ASSERT_TRUE(decrypted->IsOk());
            // The positional reader decrypts as well and must agree with Read at the same place.
            EXPECT_FALSE(positional.reader->Pread(start + 16, read.data(), read.size(), count));
            ASSERT_EQ(read.substr(0, count), expected) << size << " " << start;
        }
    }
}

TEST(DecryptedFile, ReadsNoMoreThanItNeeds) {
    const auto file = std::make_shared<LoggedFile>(MakeEncrypted(MakeData(1000)));
    file->takes_advice = true;
    const auto decrypted = Decrypt(file);
    char buffer[100];
    decrypted->Seek(100);
    Read(*decrypted, buffer, 1);
    // Position 100 lies in the block at 96, which needs the cipher block at 80 to be decrypted.
    EXPECT_EQ(file->TakeLog(), "advice 80 32; read 80 16; read 96 16; ");
    Read(*decrypted, buffer, 1);
    EXPECT_EQ(file->TakeLog(), "");
    Read(*decrypted, buffer, 90);
    // Bytes 102 to 111 come from the block already decrypted, the other 80 from the file. The
    // block at 96 is not read again to go on with the chain.
    EXPECT_EQ(file->TakeLog(), "advice 112 80; read 112 80; ");

    decrypted->Seek(15);
    // Position 15 is still in the chain block, which has no block before it to decrypt it with.
    Read(*decrypted, buffer, 1);
    EXPECT_EQ(decrypted->TakeError().GetCode(), Messages::InvalidUsage.code);
}

TEST(DecryptedFile, ReadsAllOfAVolumeBeforeItGoesBackToTheOneBefore) {
    const std::string data = MakeData(1000);
    const auto file = std::make_shared<LoggedFile>(MakeEncrypted(data));
    file->volume = {100, 900};
    const auto decrypted = Decrypt(file);
    decrypted->Seek(97);
    GvbnIoctlRequest request;
    decrypted->IOCTL(request);
    std::string read(100, 0);
    Read(*decrypted, read.data(), read.size());
    EXPECT_EQ(read, data.substr(97 - 16, 100));
    // Bytes 97 to 196 need the blocks from 80 to 208. What lies in the volume from 100 on is read
    // first, then the 20 bytes before it, so the block at 96 is put together from 12 and 4 bytes.
    EXPECT_EQ(file->TakeLog(), "read 100 28; read 128 64; read 192 16; read 80 16; read 96 4; ");
}

TEST(DecryptedFile, AnswersRequestsInWholeBlocks) {
    const auto file = std::make_shared<LoggedFile>(std::string(1100, 'x'));
    const auto decrypted = Decrypt(file);

    file->volume = {100, 1000};
    const struct {
        int64_t position;
        uint64_t start, size;
    } volumes[] = {{110, 96, 32}, {500, 128, 960}, {1090, 1088, 32}};
    // The volume covers 100 to 1100. The block at 96 crosses its start and the one at 112 depends
    // on that block, so both form a range of their own. From 128 to 1088 each block and the one
    // before it lie inside; at the end it is again two blocks.
    for (const auto& volume : volumes) {
        GvbnIoctlRequest request;
        decrypted->Seek(volume.position);
        decrypted->IOCTL(request);
        EXPECT_EQ(request.volume_start, volume.start);
        EXPECT_EQ(request.volume_size, volume.size);
    }

    for (const auto& [from, to] : {std::pair(100, 128), {96, 112}}) {
        IoctlRequest request("STNF");
        decrypted->Seek(from);
        decrypted->IOCTL(request);
        // The position is rounded up to a whole block, and one more block is skipped to serve as
        // the chain block: 100 becomes 112, then 128.
        EXPECT_EQ(decrypted->SeekRel(0), uint64_t(to));
    }

    constexpr uint64_t kMax = std::numeric_limits<int64_t>::max();
    const struct {
        uint64_t offset, size;
        const char* passed_on;
    } regions[] = {{40, 10, "ahead 16 48; "},
                   {0, kMax, "ahead 0 9223372036854775792; "},
                   {~0ull, ~0ull, "ahead 9223372036854775776 16; "}};
    file->TakeLog();
    for (const auto& region : regions) {
        PrldIoctlRequest request;
        request.region_offset = region.offset;
        request.region_size = region.size;
        decrypted->IOCTL(request);
        EXPECT_EQ(file->TakeLog(), region.passed_on);
    }
    AdvsIoctlRequest advice;
    advice.offset = kMax + 1;
    file->takes_advice = true;
    decrypted->IOCTL(advice);
    EXPECT_EQ(file->TakeLog(), "advice 9223372036854775776 16; ");

    AaivIoctlRequest available;
    decrypted->IOCTL(available);
    // 1100 bytes rounded down to whole blocks, the chain block included.
    EXPECT_EQ(available.value, 1088u);
    GebsIoctlRequest blocks;
    decrypted->IOCTL(blocks);
    EXPECT_EQ(blocks.block_size, 16u);
    EXPECT_TRUE(decrypted->IsOk());
    IoctlRequest refused("REAS");
    decrypted->IOCTL(refused);
    EXPECT_EQ(decrypted->TakeError().GetCode(), Messages::NotSupported.code);
}

}  // namespace
}  // namespace Crypto
