/*
 * Encrypts secrets on their way into Prefs and decrypts them on the way out. SetString draws a
 * nonce, seals the secret with the key from the key file and stores the result as Base64;
 * GetString splits that layout again and opens it through the same RunCipher. The preference key
 * is authenticated with the secret, so both calls must use the same name. SetString may create the
 * key file, whereas GetString only reads it.
 */
#include "foundation/settings/credential_store.h"

#include <openssl/evp.h>
#include <openssl/rand.h>

#include "foundation/errors.h"
#include "foundation/file_lock.h"
#include "foundation/files.h"
#include "foundation/hash.h"
#include "foundation/platform.h"
#include "foundation/settings/prefs.h"

// A stored value is the Base64 of nonce, tag and cipher text of AES-256-GCM.
namespace tessary {
namespace {

constexpr size_t cipherKeySize = 32, nonceSize = 12, tagSize = 16;

const uint8_t* OctetsOf(std::string_view text) { return reinterpret_cast<const uint8_t*>(text.data()); }

std::string RandomOctets(size_t count) {
    std::string octets(count, '\0');
    if (::RAND_bytes(reinterpret_cast<uint8_t*>(octets.data()), static_cast<int>(count)) != 1)
        throw IOException("The system's random number generator failed.");
    return octets;
}

std::filesystem::path CipherKeyPath() { return Platform::Current().persistentDataPath / "credentials.key"; }

std::string LoadOrMakeCipherKey() {
    const std::filesystem::path path = CipherKeyPath();
    // Without the lock, two processes that start for the first time could create different keys.
    const FileLock lock(path.string() + ".lock");
    std::string key = ReadFileIfExists(path).value_or("");
    // A missing key file, or one of another length, gets a new key. Secrets sealed with an earlier
    // key can then no longer be opened.
    if (key.size() != cipherKeySize) ReplaceFile(path, key = RandomOctets(cipherKeySize));
    return key;
}

enum class CipherDirection { Open = 0, Seal = 1 };

/// Encrypts or decrypts the text in place. Encryption writes the tag, and decryption checks it.
bool RunCipher(CipherDirection direction, const std::string& key, std::string_view name, std::string_view nonce,
               std::string& tag, std::string& text) {
    const std::unique_ptr<EVP_CIPHER_CTX, decltype(&::EVP_CIPHER_CTX_free)> owned(::EVP_CIPHER_CTX_new(),
                                                                                  ::EVP_CIPHER_CTX_free);
    EVP_CIPHER_CTX* cipher = owned.get();
    const bool seals = direction == CipherDirection::Seal;
    auto* octets = reinterpret_cast<uint8_t*>(text.data());
    int count = 0;
    // The chain stops at the first failure, and its order matters. The name is passed without an
    // output buffer, so it is authenticated but not encrypted. The tag must be set before the
    // final step when opening, and exists only after it when sealing. After a failure the text may
    // hold unverified output, so the caller must discard it.
    return key.size() == cipherKeySize && cipher &&
           ::EVP_CipherInit_ex(cipher, ::EVP_aes_256_gcm(), nullptr, OctetsOf(key), OctetsOf(nonce), seals) &&
           ::EVP_CipherUpdate(cipher, nullptr, &count, OctetsOf(name), static_cast<int>(name.size())) &&
           ::EVP_CipherUpdate(cipher, octets, &count, octets, static_cast<int>(text.size())) &&
           (seals || ::EVP_CIPHER_CTX_ctrl(cipher, EVP_CTRL_GCM_SET_TAG, tagSize, tag.data()) > 0) &&
           ::EVP_CipherFinal_ex(cipher, octets + count, &count) > 0 &&
           (!seals || ::EVP_CIPHER_CTX_ctrl(cipher, EVP_CTRL_GCM_GET_TAG, tagSize, tag.data()) > 0);
}

}  // namespace

void CredentialStore::SetString(const std::string& key, std::string_view secret) {
    // GCM must not use a nonce twice with the same key, so each call draws a new one.
    const std::string nonce = RandomOctets(nonceSize);
    std::string tag(tagSize, '\0'), text(secret);
    if (!RunCipher(CipherDirection::Seal, LoadOrMakeCipherKey(), key, nonce, tag, text))
        throw IOException("A credential cannot be encrypted.");
    Prefs::SetString(key, ToBase64(nonce + tag + text));
}

std::optional<std::string> CredentialStore::GetString(const std::string& key) {
    try {
        const std::string stored = FromBase64(Prefs::GetString(key, ""));
        // Even an empty secret takes 12 + 16 = 28 octets, so anything shorter cannot be a sealed
        // value.
        if (stored.size() < nonceSize + tagSize) return {};
        std::string tag = stored.substr(nonceSize, tagSize), text = stored.substr(nonceSize + tagSize);
        // Takes no lock, because that needs write access.
        if (RunCipher(CipherDirection::Open, ReadFile(CipherKeyPath()), key, stored.substr(0, nonceSize), tag, text))
            return text;
    } catch (const FormatException&) {
    } catch (const IOException&) {
    }
    return {};
}

}  // namespace tessary
